import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import { measureFreeSpace } from "../../files/free-space.ts";
import { createImportPreflight, type ImportObservation, type ImportPreflight } from "../import-preflight.ts";
import { findTargetCollection, type TargetCollection } from "../target-collection.ts";
import { assetImportItemKey, createAssetImportPlan } from "./asset-import-records.ts";
import { type AssetImportRequest, normalizeAssetImportRequest } from "./asset-import-request.ts";
import { decideBundle, decideFiles, type UploadDecision } from "./upload-decision.ts";
import { readUploadedFiles } from "./upload-files.ts";

interface FileOutcome extends Pick<UploadDecision, "decision" | "existingId" | "reason"> {
  name: string;
  bytes: number;
}

interface UploadPreflight {
  preflight: ImportPreflight;
  targetCollection: TargetCollection | null;
  fileOutcomes: FileOutcome[];
}

/** Tells what an upload would do, and writes nothing. */
export async function previewUpload(
  library: { db: Database; DIRS: { downloads: string } },
  body: unknown,
  actor: EventActor,
): Promise<UploadPreflight> {
  const request = normalizeAssetImportRequest(body);
  const { collectionId } = request;
  const targetCollection = collectionId ? findTargetCollection(library.db, collectionId) : null;
  const plan = createAssetImportPlan(request, actor, randomUUID());

  const files = readUploadedFiles(request);
  const decisions = await (request.mode === "attach" ? decideBundle : decideFiles)(library, files);
  const fileOutcomes = files.map(({ filename, content }, index) => {
    const { decision, existingId, reason } = decisions[index]!;
    return { name: filename, bytes: content.length, decision, existingId, reason };
  });
  const availableBytes = await measureFreeSpace(library.DIRS.downloads);
  const preflight = createImportPreflight(plan, observe(request, fileOutcomes), { availableBytes });
  return { preflight, targetCollection, fileOutcomes };
}

function observe({ mode, ignoredFiles }: AssetImportRequest, outcomes: readonly FileOutcome[]): ImportObservation[] {
  const files = outcomes.map(({ bytes, decision, reason, existingId }, index) => ({
    itemId: assetImportItemKey(mode, index),
    fileCount: 1,
    bytes,
    decision,
    reason,
    existingId,
  }));
  const ignored = ignoredFiles.map(({ reason }, index) => ({
    itemId: assetImportItemKey(mode, index, "ignored"),
    fileCount: 1,
    bytes: 0,
    decision: "ignored",
    reason,
  }));
  return [...(mode === "attach" ? bundle(files) : files), ...ignored];
}

/** All files of a bundle are one unit: what differs between them is for the user to look at. */
function bundle(files: readonly (ImportObservation & { bytes: number })[]): ImportObservation[] {
  const [first] = files;
  if (!first) return [];
  const isMixed = files.some(({ decision }) => decision !== first.decision);
  return [
    {
      ...first,
      ...(isMixed && { decision: "review", reason: "mixed_file_outcomes", existingId: null }),
      fileCount: files.length,
      bytes: files.reduce((sum, { bytes }) => sum + bytes, 0),
    },
  ];
}
