import { basename } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import type { ImportPlan } from "../../../common/import-contracts.ts";
import { questionsFirst } from "../../../common/import-questions.ts";
import type { ManagedFolders } from "../../core/managed-folders.ts";
import { measureFreeSpace } from "../../files/free-space.ts";
import { fingerprintLocalFile } from "../../files/local-file-identity.ts";
import { addNeighbourRecord, type ImportCatalog } from "../import-dedup-policy.ts";
import { createImportPreflight, type ImportPreflight } from "../import-preflight.ts";
import { readLibraryCatalog } from "../library-catalog.ts";
import { measureSizes } from "./file-sizes.ts";
import { findRootCollection, folderCollectionName } from "./folder-collection.ts";
import { createFolderImportPlan, folderImportItemKey, GROUPING_OF_STRATEGY } from "./folder-import-adapter.ts";
import type { FolderImportRequest } from "./folder-import-request.ts";
import { extensionOf, type FolderGroups, type GroupingStrategy } from "./folder-inventory.ts";
import { type FolderSelection, openFolderSelection } from "./folder-selection.ts";
import { type IgnoredUnit, scanImportFolder, surveyFolder } from "./folder-survey.ts";
import { countImportUnits, type FolderUnit } from "./folder-units.ts";
import { addPlannedAsset } from "./planned-assets.ts";
import { analyzeProjectPackage, type PackageAnalysis } from "./project-package-semantics.ts";
import { decideFolderUnit, type FolderUnitDecision } from "./unit-decision.ts";

/** What would become of one unit. */
interface PreviewEntry
  extends Pick<
    FolderUnitDecision,
    "decision" | "reason" | "originalDecision" | "originalReason" | "decisionKey" | "userDecision"
  > {
  name: string;
  /** The unit's primary file. */
  path: string;
  ext: string;
  size: number;
  fileCount: number;
  isDuplicate: boolean;
  existingId: string | null;
  existingName: string | null;
  packageAnalysis: PackageAnalysis;
}

/** Something that would stay out; or the folder itself, when there is nothing in it. */
interface IgnoredEntry extends Omit<IgnoredUnit, "path" | "reason"> {
  path?: string;
  isDuplicate?: false;
  decision: "ignored";
  reason: IgnoredUnit["reason"] | "empty_folder";
}

export interface FolderScanPreview {
  preflight: ImportPreflight;
  grouping: ReturnType<typeof describeGrouping>;
  targetCollection: ReturnType<typeof findTarget>;
  total: number;
  duplicates: number;
  reused: number;
  review: number;
  new: number;
  ignored: number;
  unrecognized: number;
  receiptTotal: number;
  files: PreviewEntry[];
  ignoredItems: IgnoredEntry[];
}

interface Services {
  db: Database;
  DIRS: ManagedFolders;
}

const MAX_LISTED = 200;
const UNITS_PER_TURN = 20;

/** Tells what importing a folder would do, and changes nothing. */
export async function previewFolderImport(
  services: Services,
  request: FolderImportRequest,
  actor: { type: string; id: string } | undefined,
): Promise<FolderScanPreview> {
  const { db, DIRS } = services;
  const catalog = await readLibraryCatalog(db, request);
  const selection = openFolderSelection(request.selectionId);
  for (const asset of selection.planned) addNeighbourRecord(catalog, asset);
  const inventory = await scanImportFolder(DIRS, request);
  const survey = await surveyFolder(DIRS, request, inventory, async () => catalog);
  const ignored = survey.ignored.map(toIgnoredEntry);
  if (survey.units.length + ignored.length === 0) ignored.push(emptyFolderEntry(request.folderPath));
  // The plan refuses too many units. It comes first, since looking at each of them may take minutes.
  const plan = createPreviewPlan(request, actor, survey.units, ignored);

  const entries: PreviewEntry[] = [];
  for (const unit of survey.units) {
    entries.push(await previewUnit(services, { catalog, selection }, request, unit));
    if (entries.length % UNITS_PER_TURN === 0) await nextTurn();
  }
  const observations = [...entries, ...ignored].map(({ size, fileCount, decision, reason, existingId }, index) => ({
    itemId: plan.items[index]!.key,
    fileCount,
    bytes: size,
    decision,
    reason,
    existingAssetId: existingId,
  }));
  const reused = entries.filter(({ decision }) => decision === "reused").length;
  const review = entries.filter(({ decision }) => decision === "review").length;
  return {
    preflight: createImportPreflight(plan, observations, { availableBytes: await measureFreeSpace(DIRS.downloads) }),
    grouping: describeGrouping(request.groupingStrategy, inventory.groups),
    targetCollection: findTarget(db, request),
    total: entries.length,
    duplicates: reused,
    reused,
    review,
    new: entries.length - reused - review,
    ignored: ignored.length,
    unrecognized: inventory.unrecognizedFiles.length,
    receiptTotal: entries.length + ignored.length,
    files: selectListed(entries),
    ignoredItems: ignored.slice(0, MAX_LISTED),
  };
}

async function previewUnit(
  { DIRS }: Services,
  { catalog, selection }: { catalog: ImportCatalog; selection: FolderSelection },
  request: FolderImportRequest,
  unit: FolderUnit,
): Promise<PreviewEntry> {
  const packageAnalysis = await analyzeProjectPackage(unit);
  const fingerprint = await fingerprintLocalFile(unit.filePaths[0]!);
  const decided = await decideFolderUnit({ dirs: DIRS, catalog }, request, unit, fingerprint);
  // The import will create this asset and compare the next units with it, whatever its package looks like.
  const position = ++selection.units;
  if (decided.decision === "create") {
    selection.planned.push(addPlannedAsset(catalog, `preview-${position}`, unit, decided));
  }
  const { decision, reason, originalDecision, originalReason } = reviewPackage(decided, packageAnalysis);
  const path = unit.filePaths[0]!;
  const sizes = await measureSizes(unit.filePaths);
  return {
    name: unit.name,
    path,
    ext: extensionOf(path),
    size: sizes.reduce((sum, size) => sum + size, 0),
    fileCount: unit.fileCount,
    isDuplicate: decision === "reused",
    decision,
    reason,
    originalDecision,
    originalReason,
    decisionKey: decided.decisionKey,
    userDecision: decided.userDecision,
    existingId: decided.existing?.id ?? null,
    existingName: decided.existing?.name ?? null,
    packageAnalysis,
  };
}

/** Points the user to a new asset that seems to be incomplete. It can be imported all the same. */
function reviewPackage(decided: FolderUnitDecision, analysis: PackageAnalysis): FolderUnitDecision {
  if (decided.originalDecision !== "create" || analysis.status !== "review") return decided;
  const reason = ("reason" in analysis && analysis.reason) || "package_requires_review";
  const review = { decision: "review", reason } as const;
  return { ...decided, ...review, originalDecision: review.decision, originalReason: reason };
}

/** As many as may be listed, in their order. Among them is what the user has to look at, or has answered. */
function selectListed(entries: readonly PreviewEntry[]): PreviewEntry[] {
  const matters = ({ userDecision, packageAnalysis }: PreviewEntry) =>
    Number(userDecision !== null || packageAnalysis.status === "review");
  const byWeight = questionsFirst(entries.toSorted((one, other) => matters(other) - matters(one)));
  const listed = new Set(byWeight.slice(0, MAX_LISTED));
  return entries.filter((entry) => listed.has(entry));
}

function toIgnoredEntry({ reason, existingId, existingName, ...unit }: IgnoredUnit): IgnoredEntry {
  return { ...unit, isDuplicate: false, decision: "ignored", reason, existingId, existingName };
}

function emptyFolderEntry(folderPath: string): IgnoredEntry {
  return {
    name: basename(folderPath) || "Selected folder",
    ext: "",
    size: 0,
    fileCount: 0,
    decision: "ignored",
    reason: "empty_folder",
    existingId: null,
    existingName: null,
  };
}

function createPreviewPlan(
  { storageMode, groupingStrategy, collection }: FolderImportRequest,
  actor: { type: string; id: string } | undefined,
  units: readonly FolderUnit[],
  ignored: readonly IgnoredEntry[],
): ImportPlan {
  return createFolderImportPlan({
    planId: crypto.randomUUID(),
    actor,
    storageMode,
    grouping: GROUPING_OF_STRATEGY[groupingStrategy],
    collectionId: collection?.id,
    items: [
      ...units,
      ...ignored.map(({ name, fileCount }, index) => ({
        itemId: folderImportItemKey("ignored", units.length + index),
        name,
        fileCount,
      })),
    ],
  });
}

function describeGrouping(strategy: GroupingStrategy, groups: FolderGroups) {
  return {
    strategy,
    executableUnits: countImportUnits(groups),
    rootFileUnits: groups.get(null)?.length ?? 0,
    projectFolderUnits: groups.has(null) ? groups.size - 1 : groups.size,
  };
}

function findTarget(db: Database, { collection, folderPath }: FolderImportRequest) {
  const name = folderCollectionName(folderPath);
  const target = collection ?? findRootCollection(db, name);
  return { id: target?.id ?? null, name: target?.name ?? name, willCreate: !target };
}
