import { createHash } from "node:crypto";
import { relative, resolve } from "node:path";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { ALL_NEW_CONTENT, isNewContent } from "../../../common/import-questions.ts";
import { sourcePathHash } from "../../files/source-path-hash.ts";
import { decideLocalImport, type ImportCatalog, type ImportConflict } from "../import-dedup-policy.ts";
import type { FolderImportRequest } from "./folder-import-request.ts";
import type { FolderUnit } from "./folder-units.ts";
import { findHolder } from "./held-content.ts";
import { comparablePath } from "./portable-path.ts";
import { findVerifiedContentMatch } from "./verified-content-match.ts";

type DuplicateChoice = "keep_both" | "reuse_existing";

export interface FolderUnitDecision {
  /** "create" makes an asset, "reused" leaves it at `existing`, and "review" waits for the user. */
  decision: "create" | "reused" | "review";
  reason: string | null;
  /** The asset that is reused, or that the unit looks like. */
  existing: ImportConflict | null;
  conflicts: readonly ImportConflict[];
  /** What would be without the user's choice. */
  originalDecision: FolderUnitDecision["decision"];
  originalReason: string | null;
  /** Under which the user answers a question about this unit. */
  decisionKey: string;
  /** Null also when there was nothing to choose about. */
  userDecision: DuplicateChoice | null;
  /** For the catalog and the new asset's row. */
  fingerprint: string | null;
  sourceHash: string | null;
}

type DecisionRequest = Pick<FolderImportRequest, "folderPath"> &
  Partial<Pick<FolderImportRequest, "duplicateDecisions" | "isUnattended">>;

const REASON_OF_CHOICE = {
  keep_both: { decision: "create", reason: "user_keep_both" },
  reuse_existing: { decision: "reused", reason: "user_selected_existing" },
} as const;

/**
 * Decides what becomes of a unit, whose first file has the given fingerprint. The preview and the run both ask here, so
 * that what was confirmed is what happens.
 */
export async function decideFolderUnit(
  { dirs, catalog }: { dirs: { downloads: string }; catalog: ImportCatalog },
  { folderPath, duplicateDecisions, isUnattended }: DecisionRequest,
  unit: FolderUnit,
  fingerprint: string | null,
): Promise<FolderUnitDecision> {
  const filePath = unit.filePaths[0]!;
  const isSingleZip = unit.sourceKind === "archive";
  const sourceHash = isSingleZip ? sourcePathHash(filePath) : null;
  const twins = (fingerprint && catalog.byFingerprint.get(fingerprint)) || [];
  const isSingleFile = unit.fileCount === 1;
  const sameFile = isSingleFile ? await findVerifiedContentMatch(dirs, { filePath, isSingleZip }, twins) : null;
  // A single file that begins a whole project may be wanted by itself, too, as long as somebody can be asked.
  const isAskedAbout = isSingleFile && !isUnattended;
  const verifiedContentMatch = sameFile ?? (isAskedAbout ? null : await findHolder(dirs, unit.filePaths, twins));
  const likelyCopies = isAskedAbout ? twins : [verifiedContentMatch].flatMap((asset) => asset ?? []);

  // A changed file has the name of what it was, and so has a new one in a folder that is known: both have to come in.
  const appearance = isUnattended ? {} : { name: unit.name, sourceHash };
  const policy = decideLocalImport({ catalog, likelyCopies, verifiedContentMatch, ...appearance });
  const existing = policy.existing ?? policy.conflicts[0] ?? null;
  const decisionKey = folderDuplicateDecisionKey(folderPath, unit.projectName, unit.filePaths);
  // Whoever previews files through the desktop sees the plan's items only, and answers with their keys.
  const answer = (key: string) => requestedDuplicateDecision({ duplicateDecisions }, key);
  const answerToAll = isNewContent(policy.reason) ? answer(ALL_NEW_CONTENT) : null;
  const userDecision = existing && (answer(decisionKey) ?? answer(unit.itemId) ?? answerToAll);
  const original = { decision: policy.kind, reason: policy.reason };
  return {
    ...(userDecision ? REASON_OF_CHOICE[userDecision] : original),
    existing,
    conflicts: policy.conflicts,
    originalDecision: original.decision,
    originalReason: original.reason,
    decisionKey,
    userDecision,
    fingerprint,
    sourceHash,
  };
}

/** Stays the same from the preview to the run, as long as the unit has the same name and the same files. */
export function folderDuplicateDecisionKey(
  folderPath: string,
  projectName: string | null,
  filePaths: readonly string[],
): string {
  const sources = filePaths.map((path) => comparablePath(relative(folderPath, path))).sort();
  const identity = JSON.stringify([comparablePath(resolve(folderPath)), projectName ?? "", sources]);
  return `folder-choice:${sha256(identity).slice(0, 24)}`;
}

/** What the user has answered in a request's `duplicateDecisions`. */
export function requestedDuplicateDecision(
  body: { duplicateDecisions?: unknown },
  key: string,
): DuplicateChoice | null {
  const choices = body.duplicateDecisions;
  const choice = isPlainRecord(choices) ? choices[key] : null;
  return choice === "keep_both" || choice === "reuse_existing" ? choice : null;
}

function sha256(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}
