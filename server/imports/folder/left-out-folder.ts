import { randomUUID } from "node:crypto";
import { basename } from "node:path";
import type { Request } from "express";
import { trimmed } from "../../../common/import-contract-values.ts";
import type { ImportRunStore } from "../import-run-store.ts";
import { retryParentOf } from "../request-run.ts";
import { createFolderImportPlan, folderImportItemKey } from "./folder-import-adapter.ts";

/**
 * Names a folder in the history whose import was refused, stopped or failed before it had begun. People look there for
 * what isn't in the library before they clear a disk.
 */
export function recordLeftOutFolder(store: ImportRunStore, caller: Pick<Request, "body" | "importRetry">) {
  const { collectionId, error } = caller.body;
  const path = trimmed(caller.body.folderPath);
  const name = basename(path) || path.replace("\\", ""); // a whole disk, such as "D:"
  const plan = createFolderImportPlan({
    planId: randomUUID(),
    collectionId: collectionId || null,
    items: [{ itemId: folderImportItemKey("scan-root"), name }],
  });
  const { runId } = store.create(plan, { retryOfRunId: retryParentOf(caller) });
  return error ? store.fail(runId, error) : store.requestCancel(runId);
}
