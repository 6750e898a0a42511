import { recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { firstText, listOf, numberOf, textOf } from "../../../common/product/loose-values.ts";
import { MY_MINI_FACTORY_SITE } from "../../core/outside-addresses.ts";
import { fetchListedFiles } from "./listed-files.ts";
import {
  COVER_NAME,
  knownFile,
  type PlatformSite,
  readModelAnswer,
  readSearchAnswer,
  type SiteAccess,
  tagNamesOf,
  withQuery,
} from "./platform-site.ts";

const MMF_BASE = MY_MINI_FACTORY_SITE.api;
const LABEL = "MMF";

export const myMiniFactory: PlatformSite = {
  source: "mmf",
  label: LABEL,
  importFailed: "MyMiniFactory import failed.",
  missingKey: { search: "请先设置 MyMiniFactory API Key", grab: "请先设置 MMF API Key" },
  pageOf: (id) => `${MY_MINI_FACTORY_SITE.web}/object/${id}`,

  async search(access, { q, sort = "popularity", limit, offset }) {
    const wanted = { q, per_page: limit, page: Math.floor(offset / limit) + 1, sort };
    const answer = recordOrEmpty(readSearchAnswer(LABEL, await ask(access, "/search", wanted)));
    return { list: listOf(answer.items).map(toSearchItem), total: numberOf(answer.count) ?? 0, offset, limit };
  },

  async findModel(access, { id, title }) {
    const object = recordOrEmpty(readModelAnswer(LABEL, await ask(access, `/objects/${encodeURIComponent(id)}`)));
    return {
      name: textOf(object.name) || title || `MMF ${id}`,
      tags: tagNamesOf(object.tags),
      async fetchFiles(folder, passCheckPoint) {
        const cover = await folder.fetchPicture(access, COVER_NAME, pictureOf(object, "original"));
        const list = {
          label: LABEL,
          nameFields: ["filename", "name"],
          keyField: "api_key",
          domain: MY_MINI_FACTORY_SITE.domain,
        };
        const fetched = await fetchListedFiles(access, list, object.files, folder, passCheckPoint);
        return { cover, files: fetched.length > 0 ? fetched : listOf(object.files).map(toKnownFile) };
      },
    };
  },
};

function ask({ httpGet, key }: SiteAccess, path: string, values: Record<string, string | number> = {}) {
  return httpGet(withQuery(MMF_BASE + path, { ...values, api_key: key }));
}

function toSearchItem(value: unknown) {
  const object = recordOrEmpty(value);
  return {
    id: textOf(object.id),
    title: textOf(object.name),
    cover: pictureOf(object, "thumbnail"),
    creator: textOf(recordOrEmpty(object.designer).username),
    likeCount: numberOf(object.likes_count) ?? 0,
    downloadCount: numberOf(object.collected_count) ?? 0,
    filesCount: numberOf(object.file_count) ?? 0,
  };
}

/** The address of an object's first picture in that size. */
function pictureOf({ images, cover_image }: UnknownRecord, size: "thumbnail" | "original"): string | null {
  return firstText(recordOrEmpty(listOf(images)[0])[size], recordOrEmpty(cover_image)[size]) ?? null;
}

function toKnownFile(value: unknown) {
  const file = recordOrEmpty(value);
  return knownFile(firstText(file.filename, file.name) ?? "file.stl", file.size);
}
