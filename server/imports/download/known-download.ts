import { createHash } from "node:crypto";
import type { Database } from "better-sqlite3";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { HAS_COPIES, parseArr } from "../../db/asset-record.ts";
import { createTurnTaking } from "../../db/turn-taking.ts";
import { findOwnFile } from "../../files/asset-files.ts";
import { hashLocalFileContent } from "../../files/local-file-identity.ts";
import { findVerifiedContentMatch } from "../folder/verified-content-match.ts";
import { type CatalogRow, createLocalImportCatalog } from "../import-dedup-policy.ts";
import type { BrowserArchiveInspection } from "./browser-archive.ts";
import { UNTITLED_CAPTURE } from "./download-records.ts";

export interface KnownAsset {
  id: string;
  name: string;
  inboxStatus: string;
  /** How many it has. */
  files: number;
}

interface Library {
  db: Database;
  DIRS: { downloads: string };
}

type KnownRow = CatalogRow & { id: string; name: string; files: string; inbox_status: string | null };

/** The asset that holds what was downloaded. An equal fingerprint alone proves nothing: versions of a model may share it. */
export async function findKnownDownload(
  { db, DIRS }: Library,
  {
    filename,
    path,
    archive,
    identity,
  }: { filename: string; path: string; archive: BrowserArchiveInspection | null; identity: string | null },
): Promise<KnownAsset | null> {
  if (identity === null) return null;
  const rows = db
    .prepare<[string], KnownRow>(`
      SELECT id, name, fileHash, sourceHash, files, folder, storageMode, inbox_status FROM models
      WHERE fileHash = ? AND +deleted = 0 AND ${HAS_COPIES}
      ORDER BY rowid
    `)
    .all(identity);
  // In an asset's own folder, another file may have the same name.
  const isOwner = (asset: KnownRow) =>
    parseArr(asset.files).some(
      (entry) => isPlainRecord(entry) && entry.localName === filename && findOwnFile(DIRS, asset, entry) === path,
    );
  const same = archive ? await findArchiveHolder(rows, archive) : (rows.find(isOwner) ?? (await findEqual(rows)));
  return same ? describe(same, { inboxStatus: "active", files: 1 }) : null;

  /** The files of an asset may have been deleted or changed since the same archive came in. */
  async function findArchiveHolder(
    candidates: readonly KnownRow[],
    { files, archiveSha256 }: BrowserArchiveInspection,
  ) {
    if (candidates.length === 0) return undefined;
    const giveWay = createTurnTaking();
    const members: string[] = [];
    for (const { data } of files) {
      await giveWay(); // they may be 200 MB
      members.push(createHash("sha256").update(data).digest("hex"));
    }
    for (const asset of candidates) {
      const held = new Set<string | null>();
      for (const entry of parseArr(asset.files)) {
        const ownPath = isPlainRecord(entry) ? findOwnFile(DIRS, asset, entry) : null;
        if (ownPath) held.add(await hashLocalFileContent(ownPath));
      }
      if (held.has(archiveSha256) || members.every((member) => held.has(member))) return asset;
    }
    return undefined;
  }

  async function findEqual(candidates: readonly KnownRow[]): Promise<KnownRow | undefined> {
    const records = createLocalImportCatalog(candidates).byFingerprint.get(identity!) ?? [];
    const match = await findVerifiedContentMatch(DIRS, { filePath: path, isSingleZip: false }, records);
    return candidates.find(({ id }) => id === match?.id);
  }
}

/** The asset that remembers a page. Where its address has lost something, only the title can tell it from other pages. */
export function findKnownPage(
  { db }: Pick<Library, "db">,
  { title, sourceUrl, address }: { title: string; sourceUrl: string | null; address: unknown },
): KnownAsset | null {
  if (!sourceUrl) return null;
  const isWhole = sourceUrl === new URL(String(address)).href;
  if (!isWhole && title === UNTITLED_CAPTURE) return null;
  const row = db
    .prepare<[string, string | null], KnownRow>(`
      SELECT id, name, files, inbox_status FROM models
      WHERE source = 'browser-download' AND sourceUrl = ? AND hasDownloads = 0 AND deleted = 0 AND name = ifnull(?, name)
      ORDER BY rowid
    `)
    .get(sourceUrl, isWhole ? null : title);
  return row ? { ...describe(row, { inboxStatus: "inbox", files: 0 }), files: 0 } : null;
}

function describe({ id, name, files, inbox_status }: KnownRow, fallback: Pick<KnownAsset, "inboxStatus" | "files">) {
  const inboxStatus = inbox_status || fallback.inboxStatus;
  return { id, name, inboxStatus, files: parseArr(files).length || fallback.files };
}
