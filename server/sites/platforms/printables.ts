import { createWriteStream, statSync } from "node:fs";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { listOf, numberOf, textOf } from "../../../common/product/loose-values.ts";
import { drain, sendOnce } from "../../core/outbound-request.ts";
import { PRINTABLES_SITE } from "../../core/outside-addresses.ts";
import { createJobRunner } from "../../files/worker-jobs.ts";
import { type FetchFolder, fetchedFile, unlessRefused } from "../fetch-folder.ts";
import { SiteRefusal } from "../site-run.ts";
import {
  COVER_NAME,
  knownFile,
  localNameOf,
  nothingDownloaded,
  type PlatformSite,
  readAnswer,
  readSearchAnswer,
  type SiteAccess,
  tagNamesOf,
} from "./platform-site.ts";
import type { PackJobs } from "./printables-pack-worker.ts";
import type { UnpackedFile } from "./unpacked-pack.ts";

const PRINTABLES_GQL = `${PRINTABLES_SITE.api}/graphql/`;
const LABEL = "Printables";
const PACK_TIMEOUT_MS = 120_000;

const ORDERINGS: Record<string, string> = { newest: "latest", downloads: "makes_count", likes_count: "popular" };

const SEARCH = `query SearchPrints2($query: String!, $limit: Int, $offset: Int, $ordering: SearchChoicesEnum) {
  searchPrints2(query: $query, limit: $limit, offset: $offset, ordering: $ordering) {
    items {
      id
      name
      image { filePath }
      user { publicUsername }
      likesCount
      downloadCount
      filesCount
    }
    totalCount
  }
}`;

const DETAIL = `query PrintDetail($id: ID!) {
  print(id: $id) {
    id
    name
    stls { id name fileSize }
    downloadPacks { id name fileSize fileType }
    images { filePath }
    tags { name }
  }
}`;

const notFound = () => new SiteRefusal(404, "模型未找到", "Printables model was not found.");

const unpackInThread = createJobRunner<PackJobs>("server/sites/platforms/printables-pack-worker");

export const printables: PlatformSite = {
  source: "printables",
  label: LABEL,
  importFailed: "Printables import failed.",
  missingKey: {},
  pageOf,

  async search({ httpPost }, { q, sort = "likes_count", limit, offset }) {
    const ordering = ORDERINGS[sort] ?? "popular";
    const variables = { query: q, limit, offset, ordering };
    const body = JSON.stringify({ operationName: "SearchPrints2", variables, query: SEARCH });
    const { data, errors } = recordOrEmpty(readSearchAnswer(LABEL, await httpPost(PRINTABLES_GQL, body)));
    if (errors) throw new Failure(400, textOf(recordOrEmpty(listOf(errors)[0]).message));
    const { items, totalCount } = recordOrEmpty(recordOrEmpty(data).searchPrints2);
    return { list: listOf(items).map(toSearchItem), total: numberOf(totalCount) ?? 0, offset, limit };
  },

  async findModel(access, { id, title }) {
    const body = JSON.stringify({ operationName: "PrintDetail", variables: { id }, query: DETAIL });
    const answer = await access.httpPost(PRINTABLES_GQL, body, access.key ? { Cookie: access.key } : {});
    const { print: found } = recordOrEmpty(recordOrEmpty(readAnswer(LABEL, answer)).data);
    if (!found) throw notFound();
    const print = recordOrEmpty(found);
    return {
      name: textOf(print.name) || title || `Printables ${id}`,
      tags: tagNamesOf(print.tags),
      async fetchFiles(folder) {
        const cover = await folder.fetchPicture(access, COVER_NAME, pictureOf(listOf(print.images)[0]));
        const stls = listOf(print.stls).map(recordOrEmpty);
        const fetched = await fetchPack(
          access,
          { id, stls, packs: listOf(print.downloadPacks).map(recordOrEmpty) },
          folder,
        );
        return { cover, files: fetched.length > 0 ? fetched : stls.map(toKnownFile) };
      },
    };
  },
};

function pageOf(id: string): string {
  return `${PRINTABLES_SITE.web}/model/${id}`;
}

/** All files of a print come in one archive, and only to those who are signed in: others get none. */
async function fetchPack(
  access: SiteAccess,
  { id, stls, packs }: { id: string; stls: UnknownRecord[]; packs: UnknownRecord[] },
  folder: FetchFolder,
): Promise<AssetFileEntry[]> {
  const packId = textOf((packs.find(({ fileType }) => fileType === "MODEL_FILES") ?? packs[0])?.id);
  if (!access.key || !packId) return [];
  const packPath = join(folder.path, `pack_${packId.replace(/[^A-Za-z0-9_.-]/g, "")}.zip`);
  const unpacked = await unlessRefused(async () => {
    await downloadPack(access, { id, packId }, packPath);
    return unpackInThread("unpackPack", packPath);
  });
  if (!unpacked?.length) throw nothingDownloaded(LABEL);
  const found = findStls(stls, unpacked);
  return found.length > 0 ? found : unpacked.map((file) => describeUnlisted(file, folder));
}

async function downloadPack(
  { getAgent, key }: SiteAccess,
  { id, packId }: { id: string; packId: string },
  packPath: string,
): Promise<void> {
  const response = await sendOnce(new URL(`${PRINTABLES_SITE.api}/api/v1/download-packs/${packId}/`), {
    method: "POST",
    headers: {
      Cookie: key,
      "Content-Type": "application/json",
      "Content-Length": 0,
      "User-Agent": "Mozilla/5.0",
      "Accept-Language": "zh-CN,zh;q=0.9,en;q=0.8",
      Referer: pageOf(id),
    },
    agentFor: getAgent,
    timeoutMs: PACK_TIMEOUT_MS,
    timeoutMessage: "Download timeout",
  });
  if (response.statusCode !== 200) {
    drain(response);
    throw new Error(`HTTP ${response.statusCode}`);
  }
  await pipeline(response, createWriteStream(packPath));
}

/** The pack may have its files in folders, and several of one name. None when it has no file that the print lists. */
function findStls(stls: readonly UnknownRecord[], unpacked: readonly UnpackedFile[]): AssetFileEntry[] {
  const left = [...unpacked];
  const files = stls.map((stl) => {
    const name = localNameOf(textOf(stl.name), "");
    const at = left.findIndex((file) => localNameOf(file.name, "") === name);
    if (!name || at < 0) return toKnownFile(stl);
    const [{ localName }] = left.splice(at, 1) as [UnpackedFile];
    return fetchedFile(localName, numberOf(stl.fileSize) ?? 0, name);
  });
  return files.some(({ downloaded }) => downloaded) ? files : [];
}

/** The print may list nothing, or call its files otherwise than the pack does. */
function describeUnlisted({ name, localName }: UnpackedFile, folder: FetchFolder): AssetFileEntry {
  return fetchedFile(localName, statSync(join(folder.path, localName)).size, name);
}

function toSearchItem(value: unknown) {
  const print = recordOrEmpty(value);
  return {
    id: textOf(print.id),
    title: textOf(print.name),
    cover: pictureOf(print.image),
    creator: textOf(recordOrEmpty(print.user).publicUsername),
    likeCount: numberOf(print.likesCount) ?? 0,
    downloadCount: numberOf(print.downloadCount) ?? 0,
    filesCount: numberOf(print.filesCount) ?? 0,
  };
}

function pictureOf(image: unknown): string | null {
  const path = textOf(recordOrEmpty(image).filePath);
  return path ? `${PRINTABLES_SITE.media}/${path}` : null;
}

function toKnownFile(stl: UnknownRecord): AssetFileEntry {
  return knownFile(textOf(stl.name) || `file_${textOf(stl.id)}.stl`, stl.fileSize);
}
