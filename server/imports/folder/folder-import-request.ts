import { existsSync } from "node:fs";
import type { Database } from "better-sqlite3";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { findTargetCollection, type TargetCollection } from "../target-collection.ts";
import { validateFolderPath } from "./folder-guard.ts";
import type { GroupingStrategy } from "./folder-inventory.ts";

/** What callers ask of a folder, of its preview and of its import alike. */
export interface FolderImportRequest {
  folderPath: string;
  /** Whether projects that the library holds are passed over. */
  isIncremental: boolean;
  /** "index" leaves the files where they are; anything else copies them. */
  storageMode: string;
  /** The collection that new assets join; null for one that is named after the folder. */
  collection: TargetCollection | null;
  groupingStrategy: GroupingStrategy;
  /** The user's answers by decision key, unchecked. */
  duplicateDecisions: unknown;
  /** Whether nobody is there to be asked. Then all comes in but what an asset is proven to hold. */
  isUnattended: boolean;
  /** The runs that are one import with this: those of folders chosen together, and one that this retries. */
  sameImport: readonly string[];
  /** The same for all folders that are looked at together. */
  selectionId: string | null;
}

const missingFolder = () => new Failure(400, "目录不存在");

/** Throws what the caller is told when the folder can't be imported as asked. */
export function readFolderImportRequest(db: Database, body: UnknownRecord): FolderImportRequest {
  const refusal = validateFolderPath(body.folderPath);
  if (refusal) throw new Failure(400, refusal);
  const folderPath = body.folderPath as string;
  const collection = body.collectionId ? findTargetCollection(db, String(body.collectionId)) : null;
  if (!existsSync(folderPath)) throw missingFolder();
  const { groupingStrategy: strategy, duplicateDecisions } = body;
  return {
    folderPath,
    isIncremental: body.mode === "incremental",
    storageMode: String(body.storageMode || "copy"),
    collection,
    groupingStrategy: strategy === "single_project" || strategy === "file_per_asset" ? strategy : "auto",
    duplicateDecisions,
    isUnattended: body.unattended === true,
    sameImport: [body.compositeRunId, body.retryOfRunId, body.sameImportRunIds]
      .flat()
      .filter((runId) => typeof runId === "string"),
    selectionId: typeof body.selectionId === "string" ? body.selectionId : null,
  };
}
