import { join } from "node:path";
import type { ExportPreflight } from "../../common/desktop-records.ts";
import type { DesktopFolders } from "../file-grants.ts";
import {
  isShort,
  isTaken,
  measureExportSpace,
  nameOutput,
  requireExportDestination,
  requireReplaceable,
} from "./export-destination.ts";
import { NOT_ENOUGH_SPACE } from "./export-failures.ts";
import { type ExportPlan, normalizeExportRequest, type PlannedFile } from "./export-plan.ts";
import { type ExportSource, runExportJob } from "./export-sources.ts";

export interface PreparedExport {
  plan: ExportPlan;
  /** Where the files lie that can be exported. */
  sources: ReadonlyMap<PlannedFile, ExportSource>;
  preflight: ExportPreflight;
  /** The files that go with the folder whose place the export takes; null when it takes none. */
  replaced: string[] | null;
}

/** The question to the user names no more. */
const MAX_NAMED_FILES = 5;

export const EXPORT_CONTRACT = "plivora.export-to-computer.v1";

/** Looks what an export would do, and whether it can. */
export async function prepareExport(
  request: unknown,
  { destination, folders }: { destination: string; folders: DesktopFolders },
): Promise<PreparedExport> {
  const plan = normalizeExportRequest(request);
  const { conflictPolicy, scopeLabel, overwriteConfirmed } = plan;
  requireExportDestination(destination, folders);
  const collision = isTaken(join(destination, scopeLabel));
  const wantsToReplace = collision && conflictPolicy === "overwrite";
  if (wantsToReplace) requireReplaceable(destination, scopeLabel, folders);

  const { sources, missing } = await findSources(plan, folders.downloads);
  const totalBytes = [...sources.values()].reduce((sum, { size }) => sum + size, 0);
  const space = await measureExportSpace(destination, totalBytes);
  const exported = [...sources].map(([{ outputPath }, { path }]) => [outputPath, path] as const);
  const replaced = wantsToReplace
    ? await runExportJob("listReplacedFiles", join(destination, scopeLabel), exported)
    : null;
  const overwriteNeedsConfirmation = replaced !== null && !overwriteConfirmed;
  const preflight: ExportPreflight = {
    contract: EXPORT_CONTRACT,
    ready: missing.length === 0 && !isShort(space) && !overwriteNeedsConfirmation,
    totalAssets: plan.assets.length,
    totalFiles: sources.size + missing.length,
    totalBytes,
    ...space,
    missing,
    collision,
    conflictPolicy,
    overwriteNeedsConfirmation,
    skippedByConflict: collision && conflictPolicy === "skip",
    desiredOutputName: scopeLabel,
    outputName: nameOutput(destination, plan, replaced !== null),
    ...(replaced && { replaced: { count: replaced.length, names: replaced.slice(0, MAX_NAMED_FILES) } }),
    ...(isShort(space) && { errorCode: "disk_full", error: NOT_ENOUGH_SPACE }),
  };
  return { plan, sources, preflight, replaced };
}

async function findSources(plan: ExportPlan, downloads: string) {
  const files = plan.assets.flatMap((asset) => asset.files.map((file) => ({ asset, file })));
  const places = files.map(({ file }) => file.places);
  const found = await runExportJob("findExportSources", downloads, places);
  const sources = new Map<PlannedFile, ExportSource>();
  const missing: ExportPreflight["missing"] = [];
  for (const [index, { asset, file }] of files.entries()) {
    const source = found[index]!;
    if ("path" in source) sources.set(file, source);
    else missing.push({ assetId: asset.id, assetName: asset.name, fileName: file.displayName, ...source });
  }
  return { sources, missing };
}
