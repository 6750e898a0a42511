/*
 * Turns the unknown body of a plug-in's request into a typed attach or import request, or throws a
 * 400 failure that says which field is at fault. The operation is settled first, then the files
 * are read, which both kinds need, and last the fields of that one operation. Overlong lists are
 * cut rather than refused, but one bad address in what remains refuses the whole request. Whether
 * a host is allowed isn't asked here.
 */
import { recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { trimmed } from "../../../common/import-contract-values.ts";

export const ASSET_REMOTE_MAX_FILES = 80;
export const ASSET_REMOTE_MAX_IMAGES = 12;
const MAX_TAGS = 32;

/** A file to be downloaded. */
export interface RemoteFileRequest {
  url: string;
  filename: string;
  name: string;
  /** Names the file at its source. */
  id: string | null;
  role: string | null;
  /** "image" for a picture, "print_profile" for a sliced model. */
  kind: string | null;
  source: string | null;
}

/** Further files for an asset of the library. */
export interface RemoteAttachRequest {
  operation: "attach";
  modelId: string;
  files: RemoteFileRequest[];
}

/** A new asset. */
export interface RemoteImportRequest {
  operation: "import";
  name: string;
  source: string;
  /** The model's page at its source. */
  sourceUrl: string;
  /** Names the model at its source. */
  modelId: string | null;
  tags: string[];
  coverUrl: string | null;
  imageUrls: string[];
  files: RemoteFileRequest[];
}

export type RemoteOperation = "import" | "attach";
export type RemoteAssetRequest = RemoteAttachRequest | RemoteImportRequest;

const remoteError = (message: string) => new Failure(400, message);

/** Checks what a plug-in wants downloaded. A route may stand for one operation, whatever the body says. */
export function normalizeRemoteAssetRequest(body: unknown, forcedOperation?: RemoteOperation): RemoteAssetRequest {
  const input = recordOrEmpty(body);
  const operation = forcedOperation ?? input.operation;
  if (operation !== "import" && operation !== "attach") {
    throw remoteError("operation must be either import or attach.");
  }
  // The list is cut before it is read, so a malformed 81st file raises no error. A missing list,
  // or a value that is no array, becomes empty and is refused on the next line.
  const files = listOf(input.files, ASSET_REMOTE_MAX_FILES).map(readFile);
  if (files.length === 0) throw remoteError("At least one remote file is required.");
  return operation === "attach" ? readAttachment(input, files) : readImport(input, files);
}

function readAttachment(input: UnknownRecord, files: RemoteFileRequest[]): RemoteAttachRequest {
  const modelId = trimmed(input.modelId);
  if (!modelId) throw remoteError("modelId is required for attach operations.");
  return { operation: "attach", modelId, files };
}

function readImport(input: UnknownRecord, files: RemoteFileRequest[]): RemoteImportRequest {
  const sourceUrl = normalizeRemoteUrl(input.sourceUrl, "sourceUrl");
  const imageUrls = listOf(input.imageUrls, ASSET_REMOTE_MAX_IMAGES).map((url, index) =>
    normalizeRemoteUrl(url, `imageUrls[${index}]`),
  );
  const coverUrl = input.coverUrl ? normalizeRemoteUrl(input.coverUrl, "coverUrl") : null;
  const name = trimmed(input.name).slice(0, 240);
  if (!name) throw remoteError("name is required for import operations.");
  // A numeric id such as 4711 becomes "4711"; a missing or empty one becomes null. Blank tags are
  // dropped before the cut to 32, so they take no places from real ones.
  return {
    operation: "import",
    name,
    source: trimmed(input.source).slice(0, 80),
    sourceUrl,
    modelId: String(input.modelId ?? "").slice(0, 160) || null,
    tags: listOf(input.tags).map(trimmed).filter(Boolean).slice(0, MAX_TAGS),
    coverUrl,
    imageUrls,
    files,
  };
}

function readFile(value: unknown, index: number): RemoteFileRequest {
  const file = recordOrEmpty(value);
  const url = normalizeRemoteUrl(file.url, `files[${index}].url`);
  // An empty filename gives way to the name and then to one made from the index, such as
  // `file_79.bin`. One of blanks only still counts as given, is trimmed to nothing and is refused.
  const filename = trimmed(file.filename || file.name || `file_${index}.bin`).slice(0, 160);
  if (!filename) throw remoteError(`files[${index}].filename is required.`);
  // Optional fields that are empty become null, never "": the search for an earlier entry compares
  // the source with null.
  return {
    url,
    filename,
    name: trimmed(file.name).slice(0, 240) || filename,
    id: trimmed(file.id).slice(0, 120) || null,
    role: trimmed(file.role).slice(0, 80) || null,
    kind: trimmed(file.kind).slice(0, 40) || null,
    source: trimmed(file.source).slice(0, 80) || null,
  };
}

/** The address as it was written: some hosts sign it to the letter. */
function normalizeRemoteUrl(value: unknown, label: string): string {
  const url = trimmed(value);
  if (!url) throw remoteError(`${label} is required.`);
  if (!URL.canParse(url)) throw remoteError(`${label} must be a valid HTTPS URL.`);
  if (new URL(url).protocol !== "https:") throw remoteError(`${label} must use HTTPS.`);
  return url;
}

/**
 * Without a maximum the whole list is kept; tags need that, as they are cut after filtering.
 */
function listOf(value: unknown, maximum?: number): unknown[] {
  return Array.isArray(value) ? value.slice(0, maximum) : [];
}
