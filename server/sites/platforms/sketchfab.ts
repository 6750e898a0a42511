import { join } from "node:path";
import { recordOrEmpty } from "../../../common/exact-record.ts";
import { firstText, listOf, numberOf, textOf } from "../../../common/product/loose-values.ts";
import { SKETCHFAB_SITE } from "../../core/outside-addresses.ts";
import { fetchedFile, unlessRefused } from "../fetch-folder.ts";
import {
  COVER_NAME,
  type PlatformSite,
  readAnswer,
  readSearchAnswer,
  type SiteAccess,
  titlePartOf,
  withQuery,
} from "./platform-site.ts";

const SF_BASE = SKETCHFAB_SITE.api;
const LABEL = "Sketchfab";
const SMALL_WIDTH = 512;

/** What a model may be had as, the best first, each with the extension of its file. */
const FORMATS = { source: "zip", glb: "glb", gltf: "gltf", fbx: "fbx", obj: "obj" };

const mayNotDownload = (status: number) => new Error(`下载权限不足 (${status}) — 需要 Sketchfab Pro`);
const noFormat = () => new Error("无可用下载格式");

export const sketchfab: PlatformSite = {
  source: "sketchfab",
  label: LABEL,
  importFailed: "Sketchfab import failed.",
  missingKey: { grab: "请先设置 Sketchfab API Token" },
  pageOf: (id) => `${SKETCHFAB_SITE.web}/3d-models/${id}`,

  async search(access, { q, sort = "-likeCount", limit, cursor }) {
    const wanted = { q, count: limit, sort_by: sort, downloadable: "true", ...(cursor && { cursor }) };
    const answer = recordOrEmpty(readSearchAnswer(LABEL, await ask(access, withQuery(`${SF_BASE}/models`, wanted))));
    const list = listOf(answer.results).map(toSearchItem);
    // The site doesn't tell how many there are.
    return { list, total: list.length > 0 ? 9999 : 0, offset: 0, limit, nextCursor: cursorOf(answer.next) };
  },

  async findModel(access, { id, title }) {
    const model = `${SF_BASE}/models/${encodeURIComponent(id)}`;
    const name = title || `Sketchfab ${id}`;
    return {
      name,
      async fetchFiles(folder) {
        const { address, extension } = await findDownload(access, model);
        const localName = folder.nameFile(`${titlePartOf(name)}.${extension}`);
        await access.downloadToFile(address, join(folder.path, localName), { retries: 3 });
        const details = await unlessRefused(async () => readAnswer(LABEL, await ask(access, model)));
        const cover = await folder.fetchPicture(access, COVER_NAME, smallPictureOf(details));
        return { cover, files: [fetchedFile(localName, 0)] };
      },
    };
  },
};

function ask({ httpGet, key }: SiteAccess, address: string) {
  return httpGet(address, { headers: key ? { Authorization: `Token ${key}` } : {} });
}

async function findDownload(access: SiteAccess, model: string): Promise<{ address: string; extension: string }> {
  const response = await ask(access, `${model}/download`);
  if (response.status !== 200) throw mayNotDownload(response.status);
  const downloads = recordOrEmpty(readAnswer(LABEL, response));
  for (const [format, extension] of Object.entries(FORMATS)) {
    const address = textOf(recordOrEmpty(downloads[format]).url);
    if (address) return { address, extension };
  }
  throw noFormat();
}

function toSearchItem(value: unknown) {
  const model = recordOrEmpty(value);
  const user = recordOrEmpty(model.user);
  return {
    id: textOf(model.uid),
    title: textOf(model.name),
    cover: smallPictureOf(model) ?? firstText(picturesOf(model)[0]?.url) ?? null,
    creator: firstText(user.displayName, user.username) ?? "",
    likeCount: numberOf(model.likeCount) ?? 0,
    downloadCount: numberOf(model.viewCount) ?? 0,
    filesCount: 1,
  };
}

function smallPictureOf(model: unknown): string | undefined {
  return firstText(picturesOf(model).find(({ width }) => (numberOf(width) ?? Infinity) <= SMALL_WIDTH)?.url);
}

function picturesOf(model: unknown) {
  return listOf(recordOrEmpty(recordOrEmpty(model).thumbnails).images).map(recordOrEmpty);
}

function cursorOf(nextPage: unknown): string | null {
  const address = textOf(nextPage);
  return URL.canParse(address) ? new URL(address).searchParams.get("cursor") : null;
}
