import { ASSET_IMPORT_CONTRACT } from "../../../common/asset-contracts.ts";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { trimmed } from "../../../common/import-contract-values.ts";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";
import { shortenName } from "../../files/short-name.ts";

export const ASSET_IMPORT_MAX_FILES = 100;
export const ASSET_IMPORT_MAX_FILE_BYTES = 50 * 1024 * 1024;
export const ASSET_IMPORT_MAX_TOTAL_BYTES = 200 * 1024 * 1024;

/** "attach" makes one new asset of all files, "separate" one of each. */
export type AssetImportMode = "attach" | "separate";

/** An upload whose shape has been checked. The files are still the texts that came with the request. */
export interface AssetImportRequest {
  contractVersion: typeof ASSET_IMPORT_CONTRACT;
  mode: AssetImportMode;
  /** Empty when the files name the asset. */
  name: string;
  source: string;
  tags: string[];
  collectionId: string | null;
  /** What the user decided about units that look like assets of the library, by the keys of the plan's units. */
  duplicateDecisions: Record<string, DuplicateDecision>;
  ignoredFiles: { filename: string; reason: "system-metadata" }[];
  files: { filename: string; data: string; description: string | null }[];
}

type DuplicateDecision = (typeof DUPLICATE_DECISIONS)[number];

const DUPLICATE_DECISIONS = ["reuse_existing", "keep_both"] as const;
const MAX_DECISIONS = 100;
const MAX_NAME_LENGTH = 240;
const MAX_SOURCE_LENGTH = 80;
const MAX_DESCRIPTION_LENGTH = 2_000;
const MAX_TAGS = 64;

const COLLECTION_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,159}$/;
const DECISION_KEY = /^[A-Za-z0-9._:-]{1,160}$/;
const DATA_URL_PREFIX = /^data:[^;,]+;base64,/;
/** A text may promise this much more than its padding lets it hold. */
const PADDING_BYTES = 2;

const fileTooLarge = (index: number) => new Failure(400, `files[${index}] exceeds the 50 MiB file limit.`);

export function normalizeAssetImportRequest(body: unknown): AssetImportRequest {
  const input = isPlainRecord(body) ? body : {};
  return {
    contractVersion: ASSET_IMPORT_CONTRACT,
    mode: input.mode === "attach" ? "attach" : "separate",
    ...readFiles(input.files),
    collectionId: readCollectionId(input.collectionId),
    duplicateDecisions: readDecisions(input.duplicateDecisions),
    name: trimmed(input.name).slice(0, MAX_NAME_LENGTH),
    source: trimmed(input.source).slice(0, MAX_SOURCE_LENGTH) || "local",
    tags: readTags(input.tags),
  };
}

/** The bytes of one file, whose text may come as a data address. Messages name the file by its index. */
export function decodeAssetImportData(data: string, index = 0): Buffer {
  const text = data.replace(DATA_URL_PREFIX, "");
  if (sizeOfBase64(text.length) > ASSET_IMPORT_MAX_FILE_BYTES + PADDING_BYTES) throw fileTooLarge(index);
  const content = Buffer.from(text, "base64");
  if (!isWhollyDecoded(text, content)) throw new Failure(400, `files[${index}].data must be valid base64.`);
  if (content.length > ASSET_IMPORT_MAX_FILE_BYTES) throw fileTooLarge(index);
  return content;
}

/**
 * The decoder passes over what isn't base64, so that less comes out. It takes "-" and "_" as well, and of characters
 * beyond ASCII their lower half. Testing every character of a large upload by a pattern would stop the server for longer
 * than decoding it does.
 */
function isWhollyDecoded(text: string, content: Buffer): boolean {
  const padding = /={0,2}$/.exec(text.slice(-2))![0].length;
  const characters = text.length - padding;
  const isPossible = characters > 0 && characters % 4 !== 1 && text.length % 4 !== 1;
  const isPlain = !text.includes("-") && !text.includes("_") && Buffer.byteLength(text) === text.length;
  return isPossible && isPlain && content.length === sizeOfBase64(characters);
}

function sizeOfBase64(characters: number): number {
  return Math.floor((characters * 3) / 4);
}

function readFiles(value: unknown): Pick<AssetImportRequest, "files" | "ignoredFiles"> {
  if (!Array.isArray(value) || value.length === 0) throw new Failure(400, "files must contain at least one file.");
  if (value.length > ASSET_IMPORT_MAX_FILES) throw new Failure(400, "A maximum of 100 files may be imported at once.");
  const files: AssetImportRequest["files"] = [];
  const ignoredFiles: AssetImportRequest["ignoredFiles"] = [];
  for (const [index, entry] of value.entries()) {
    const file = isPlainRecord(entry) ? entry : {};
    const givenName = trimmed(file.filename) || trimmed(file.name);
    if (!givenName) throw new Failure(400, `files[${index}].filename is required.`);
    // A file that lost its extension would be none of its kind any more.
    const filename = shortenName(givenName, { maxLength: MAX_NAME_LENGTH });
    if (isIgnorableImportPath(givenName)) {
      ignoredFiles.push({ filename, reason: "system-metadata" });
    } else if (typeof file.data !== "string" || !file.data) {
      throw new Failure(400, `files[${index}].data is required.`);
    } else {
      const description = String(file.description ?? "").slice(0, MAX_DESCRIPTION_LENGTH) || null;
      files.push({ filename, data: file.data, description });
    }
  }
  return { files, ignoredFiles };
}

function readCollectionId(value: unknown): string | null {
  const id = trimmed(value);
  if (id && !COLLECTION_ID.test(id)) throw new Failure(400, "collectionId must be an opaque collection identifier.");
  return id || null;
}

function readDecisions(value: unknown): AssetImportRequest["duplicateDecisions"] {
  if (!isPlainRecord(value)) return {};
  const given = Object.entries(value).slice(0, MAX_DECISIONS);
  return Object.fromEntries(
    given.flatMap(([key, choice]) => {
      const decision = DUPLICATE_DECISIONS.find((known) => known === choice);
      return decision && DECISION_KEY.test(key) ? [[key, decision]] : [];
    }),
  );
}

function readTags(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  return value
    .map(trimmed)
    .filter((tag) => tag !== "")
    .slice(0, MAX_TAGS);
}
