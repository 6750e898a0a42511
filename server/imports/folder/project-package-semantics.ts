import { stat } from "node:fs/promises";
import { type ArchiveEntry, openLargeArchive } from "../../files/archive-reader.ts";
import { MAX_INLINE_ARCHIVE_INSPECTION_BYTES } from "./cover-choice.ts";
import { extensionOf } from "./folder-inventory.ts";
import { analyzeObjPackage, type ObjPackage } from "./obj-package.ts";
import { portableRelativePath, withForwardSlashes } from "./portable-path.ts";
import { countModelElements, MAX_COUNTED_TEXT_BYTES, type ModelElementCounts } from "./threemf-element-count.ts";

type ArchiveSummary =
  | { kind: "opaque_archive"; status: "ready"; opaque: true; reason: string }
  | { kind: "damaged_archive"; status: "review"; opaque: true; damaged: true; reason: string }
  | {
      kind: "productpack_archive" | "model_archive" | "empty_archive" | "data_archive";
      status: PackageStatus;
      opaque: true;
      entryCount: number;
      modelFileCount: number;
      reason: string | null;
    };

type ThreeMfSummary = { kind: "3mf_project" } & (
  | ({ status: "ready"; opaque: false; modelParts: number; embeddedThumbnails: number } & ModelElementCounts)
  | { status: "ready"; opaque: true; reason: string }
  | { status: "review"; damaged: true; reason: string }
);

interface FileSummary {
  kind: "project_folder" | "single_asset";
  status: PackageStatus;
  fileCount: number;
  primaryFiles: string[];
  reason: string | null;
}

/** "review" when something seems to be missing or broken. */
type PackageStatus = "ready" | "review";

/** What kind of package a unit is, and whether it looks complete. */
export type PackageAnalysis = ObjPackage | ThreeMfSummary | ArchiveSummary | FileSummary;

const MODEL_EXTENSIONS = ["stl", "3mf", "obj", "step", "stp", "gltf", "glb"];
const MAX_PRIMARY_FILES = 20;
const TOO_LARGE = "archive_too_large_for_inline_inspection";

/** Never fails: what can't be read becomes part of the answer. */
export async function analyzeProjectPackage({
  sourceRoot,
  filePaths,
  maxArchiveBytes = MAX_INLINE_ARCHIVE_INSPECTION_BYTES,
}: {
  sourceRoot: string;
  /** The unit's files, the primary one first. */
  filePaths: readonly string[];
  maxArchiveBytes?: number;
}): Promise<PackageAnalysis> {
  const objFiles = filePaths.filter((path) => extensionOf(path) === "obj");
  if (objFiles.length > 0) return analyzeObjPackage(sourceRoot, objFiles);
  const [onlyFile] = filePaths.length === 1 ? filePaths : [];
  if (onlyFile && extensionOf(onlyFile) === "3mf") return analyze3mf(onlyFile, maxArchiveBytes);
  if (onlyFile && extensionOf(onlyFile) === "zip") return analyzeZip(onlyFile, maxArchiveBytes);
  return summarizeFiles(sourceRoot, filePaths);
}

async function analyze3mf(path: string, maxArchiveBytes: number): Promise<ThreeMfSummary> {
  const kind = "3mf_project";
  try {
    if (await isLarger(path, maxArchiveBytes)) return { kind, status: "ready", opaque: true, reason: TOO_LARGE };
    const files = await listFiles(path);
    const models = files.filter(({ name }) => /^3D\/.*\.model$/is.test(name));
    const hasContentTypes = files.some(({ name }) => name.toLowerCase() === "[content_types].xml");
    if (!hasContentTypes || models.length === 0) {
      return { kind, status: "review", damaged: true, reason: "invalid_3mf_structure" };
    }
    const textBytes = models.reduce((sum, { entry }) => sum + entry.expandedBytes, 0);
    if (textBytes > MAX_COUNTED_TEXT_BYTES) return { kind, status: "ready", opaque: true, reason: TOO_LARGE };
    const pictures = files.filter(({ name }) => /\.(?:png|jpe?g|webp)$/i.test(name));
    const thumbnails = pictures.filter(({ name }) => /thumbnail|plate/i.test(name));
    return {
      kind,
      status: "ready",
      opaque: false,
      modelParts: models.length,
      ...(await countModelElements(models.map(({ entry }) => entry))),
      embeddedThumbnails: thumbnails.length,
    };
  } catch {
    return { kind, status: "review", damaged: true, reason: "damaged_3mf_archive" };
  }
}

async function analyzeZip(path: string, maxArchiveBytes: number): Promise<ArchiveSummary> {
  try {
    if (await isLarger(path, maxArchiveBytes)) {
      return { kind: "opaque_archive", status: "ready", opaque: true, reason: TOO_LARGE };
    }
    const names = (await listFiles(path)).map(({ name }) => name);
    const modelFileCount = names.filter((name) => MODEL_EXTENSIONS.includes(extensionOf(name))).length;
    const isEmpty = names.length === 0;
    return {
      kind: archiveKind(names, modelFileCount),
      status: isEmpty ? "review" : "ready",
      opaque: true,
      entryCount: names.length,
      modelFileCount,
      reason: isEmpty ? "empty_archive" : null,
    };
  } catch {
    return {
      kind: "damaged_archive",
      status: "review",
      opaque: true,
      damaged: true,
      reason: "damaged_zip_archive",
    };
  }
}

function archiveKind(names: readonly string[], modelFileCount: number) {
  if (names.includes("manifest.json") && names.includes("product.json")) return "productpack_archive";
  if (modelFileCount > 0) return "model_archive";
  return names.length === 0 ? "empty_archive" : "data_archive";
}

function summarizeFiles(sourceRoot: string, filePaths: readonly string[]): FileSummary {
  const isKnown = filePaths.some((path) => extensionOf(path) !== "");
  return {
    kind: filePaths.length > 1 ? "project_folder" : "single_asset",
    status: isKnown ? "ready" : "review",
    fileCount: filePaths.length,
    primaryFiles: filePaths.slice(0, MAX_PRIMARY_FILES).map((path) => portableRelativePath(sourceRoot, path)),
    reason: isKnown ? null : "unknown_format",
  };
}

async function isLarger(path: string, maxBytes: number): Promise<boolean> {
  return (await stat(path)).size > maxBytes;
}

async function listFiles(archivePath: string): Promise<{ name: string; entry: ArchiveEntry<Promise<Buffer>> }[]> {
  const { entries } = await openLargeArchive(archivePath);
  return entries
    .filter((entry) => !entry.isDirectory)
    .map((entry) => ({ name: withForwardSlashes(entry.name), entry }));
}
