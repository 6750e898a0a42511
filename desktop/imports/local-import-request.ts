import { randomUUID } from "node:crypto";
import { isPlainRecord, recordOrEmpty, type UnknownRecord } from "../../common/exact-record.ts";

/** What the page wants to import. */
export interface LocalImportRequest {
  files: readonly unknown[];
  /** The page's own name for the preparation. */
  operationId: string;
  /** "attach" makes one asset of all files, "separate" one of each. */
  mode: "attach" | "separate";
  /** Name and tags are for the one asset; both may be empty. */
  name: string;
  tags: string[];
  collectionId: unknown;
}

const MAX_FILES = 10_000;
const MAX_TAGS = 100;

const wrongCount = () => new Error("Select between 1 and 10,000 files.");
export const invalidOperation = () => new Error("Invalid local import operation. Try selecting the files again.");

export function readLocalImportRequest(payload: unknown): LocalImportRequest {
  const { files, mode, name, tags, collectionId, operationId } = recordOrEmpty(payload);
  return {
    files: requireFileList(files),
    operationId: requireOperationId(operationId || randomUUID()),
    mode: mode === "separate" ? "separate" : "attach",
    name: trimmedText(name),
    tags: Array.isArray(tags) ? tags.map(trimmedText).filter(Boolean).slice(0, MAX_TAGS) : [],
    collectionId: collectionId || null,
  };
}

/** What the page has decided since, as the server's import takes it. */
export function readExecutionContext(context: unknown): UnknownRecord {
  const { duplicateDecisions, retryOfRunId, compositeRunId, compositeSourceRef } = recordOrEmpty(context);
  return {
    duplicateDecisions: isPlainRecord(duplicateDecisions) ? duplicateDecisions : undefined,
    retryOfRunId: retryOfRunId ? String(retryOfRunId) : undefined,
    compositeRunId,
    compositeSourceRef,
  };
}

/** Whether the page may call a preparation so. */
export function isOperationId(id: string): boolean {
  return /^[a-z0-9-]{8,80}$/i.test(id);
}

function requireOperationId(value: unknown): string {
  const id = String(value);
  if (!isOperationId(id)) throw invalidOperation();
  return id;
}

function trimmedText(value: unknown): string {
  return String(value ?? "").trim();
}

function requireFileList(files: unknown): readonly unknown[] {
  if (!Array.isArray(files) || files.length === 0 || files.length > MAX_FILES) throw wrongCount();
  return files;
}
