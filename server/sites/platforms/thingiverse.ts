import { recordOrEmpty } from "../../../common/exact-record.ts";
import { listOf, numberOf, textOf } from "../../../common/product/loose-values.ts";
import { THINGIVERSE_SITE } from "../../core/outside-addresses.ts";
import { unlessRefused } from "../fetch-folder.ts";
import { fetchListedFiles } from "./listed-files.ts";
import {
  COVER_NAME,
  type PlatformSite,
  readAnswer,
  readModelAnswer,
  readSearchAnswer,
  type SiteAccess,
  withQuery,
} from "./platform-site.ts";

const TV_BASE = THINGIVERSE_SITE.api;
const LABEL = "Thingiverse";
const PAGE_SIZE = 48;
const MISSING_KEY = "请先设置 Thingiverse API Token";

export const thingiverse: PlatformSite = {
  source: "thingiverse",
  label: LABEL,
  importFailed: "Thingiverse import failed.",
  missingKey: { search: MISSING_KEY, grab: MISSING_KEY },
  pageOf: (id) => `${THINGIVERSE_SITE.web}/thing:${id}`,

  async search(access, { q, sort = "relevant", page }) {
    const wanted = { type: "things", sort, page, per_page: PAGE_SIZE };
    const answer = readSearchAnswer(LABEL, await ask(access, `/search/${encodeURIComponent(q)}`, wanted));
    const { hits, total } = recordOrEmpty(answer);
    const things = Array.isArray(answer) ? answer : listOf(hits);
    return { list: things.map(toSearchItem), total: numberOf(total) ?? things.length };
  },

  async findModel(access, { id, title }) {
    const thing = `/things/${encodeURIComponent(id)}`;
    const listed = readModelAnswer(LABEL, await ask(access, `${thing}/files`));
    return {
      name: title || `Thingiverse ${id}`,
      async fetchFiles(folder, passCheckPoint) {
        const details = await unlessRefused(async () => recordOrEmpty(readAnswer(LABEL, await ask(access, thing))));
        const cover = await folder.fetchPicture(access, COVER_NAME, textOf(details?.thumbnail));
        const list = { label: LABEL, nameFields: ["name"], keyField: "access_token", domain: THINGIVERSE_SITE.domain };
        return { cover, files: await fetchListedFiles(access, list, listed, folder, passCheckPoint) };
      },
    };
  },
};

function ask({ httpGet, key }: SiteAccess, path: string, values: Record<string, string | number> = {}) {
  const address = withQuery(TV_BASE + path, { ...values, access_token: key });
  return httpGet(address, { headers: { Authorization: `Bearer ${key}` } });
}

function toSearchItem(value: unknown) {
  const thing = recordOrEmpty(value);
  return {
    id: textOf(thing.id),
    title: textOf(thing.name),
    cover: textOf(thing.thumbnail) || null,
    creator: textOf(recordOrEmpty(thing.creator).name),
    likeCount: numberOf(thing.like_count) ?? 0,
    downloadCount: numberOf(thing.download_count) ?? 0,
    filesCount: thing.is_private === true ? 0 : 1,
  };
}
