import { join } from "node:path";
import { recordOrEmpty } from "../../common/exact-record.ts";
import { isManagedFolder, placesOfEntry } from "../../server/files/asset-files.ts";
import { createDistinctNames } from "../../server/files/free-name.ts";
import { sanitizeManagedSegment } from "../../server/imports/folder/folder-copy-layout.ts";

/** What is to be exported, and under which names. */
export interface ExportPlan {
  scope: (typeof SCOPES)[number];
  /** The name of the export's folder, as long as nothing else has it. */
  scopeLabel: string;
  assets: PlannedAsset[];
  conflictPolicy: (typeof CONFLICT_POLICIES)[number];
  overwriteConfirmed: boolean;
  includeMetadataManifest: boolean;
}

interface PlannedAsset {
  id: string;
  name: string;
  metadata: ReturnType<typeof normalizeExportMetadata>;
  files: PlannedFile[];
}

export interface PlannedFile {
  displayName: string;
  /** Where the file may lie below the library's folder of files. */
  places: readonly string[];
  /** Where it goes below the export's folder. */
  outputPath: string;
}

export const EXPORT_MANIFEST = "plivora-export.json";
/** By which a manifest is told from a file that only has its name. */
export const EXPORT_MANIFEST_SCHEMA = "com.plivora.export-manifest";

const SCOPES = ["selection", "asset", "collection"] as const;
const CONFLICT_POLICIES = ["rename", "skip", "overwrite"] as const;
/** Tabs and the ends of lines do mean something. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const MEANINGLESS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f]/g;
const MAX_ASSETS = 50_000;
const MAX_FILES = 50_000;

const limitExceeded = (kind: "asset" | "file", actual: number, maximum: number) =>
  Object.assign(new Error(`Export ${kind} count ${actual} exceeds the supported limit ${maximum}`), {
    code: "EXPORT_LIMIT_EXCEEDED",
    kind,
    actual,
    maximum,
  });

/** Reads what the page wants to export. Files of which the library has no copy are left out. */
export function normalizeExportRequest(input: unknown): ExportPlan {
  const request = recordOrEmpty(input);
  const assets = Array.isArray(request.assets) ? request.assets : [];
  if (assets.length > MAX_ASSETS) throw limitExceeded("asset", assets.length, MAX_ASSETS);
  const includeMetadataManifest = request.includeMetadataManifest !== false;
  const nameOutput = createDistinctNames((stem, number) => `${stem} (${number})`);
  if (includeMetadataManifest) nameOutput(EXPORT_MANIFEST); // a file of an asset can have that name, too
  let fileCount = 0;
  return {
    scope: oneOf(SCOPES, request.scope),
    scopeLabel: safeName(request.scopeLabel, "Plivora Export"),
    assets: assets.map(readAsset),
    conflictPolicy: oneOf(CONFLICT_POLICIES, request.conflictPolicy),
    overwriteConfirmed: request.overwriteConfirmed === true,
    includeMetadataManifest,
  };

  function readAsset(value: unknown, index: number): PlannedAsset {
    const asset = recordOrEmpty(value);
    const name = safeName(asset.name, `Asset ${index + 1}`);
    const files = listCopies(asset);
    fileCount += files.length;
    if (fileCount > MAX_FILES) throw limitExceeded("file", MAX_FILES + 1, MAX_FILES);
    const folder = assets.length > 1 && files.length > 0 ? nameOutput(name) : "";
    return {
      id: (textOf(asset.id) || `asset-${index + 1}`).slice(0, 160),
      name,
      metadata: normalizeExportMetadata(asset.metadata),
      files: files.map(({ outputParts, ...file }) => ({
        ...file,
        outputPath: nameOutput(join(folder, ...outputParts)),
      })),
    };
  }
}

/** What the export's manifest tells of an asset. */
function normalizeExportMetadata(input: unknown) {
  const { tags, notes, rating, assetType, addedAt } = recordOrEmpty(input);
  return {
    tags: (Array.isArray(tags) ? tags : [])
      .map((tag) => cleanText(tag, 120))
      .filter(Boolean)
      .slice(0, 200),
    notes: cleanText(notes, 20_000),
    rating: Math.min(5, Math.max(0, Number(rating) || 0)),
    assetType: cleanText(assetType, 80),
    addedAt: cleanText(addedAt, 80),
  };
}

/** The files of an asset of which the library has a copy; one that was indexed in place can have some, too. */
function listCopies({ folder, files }: Record<string, unknown>) {
  const place = { folder: textOf(folder) };
  if (isManagedFolder(place.folder) && !safeRelativeParts(place.folder)) return [];
  return (Array.isArray(files) ? files : []).flatMap((value) => {
    const file = recordOrEmpty(value);
    const localName = textOf(file.localName);
    const parts = file.downloaded ? safeRelativeParts(localName) : null;
    if (!parts) return [];
    const fileName = safeName(parts.at(-1), "File");
    return {
      displayName: (textOf(file.name) || localName).slice(0, 240),
      places: placesOfEntry(place, localName),
      outputParts: [...parts.slice(0, -1).map((part) => safeName(part, "Folder")), fileName],
    };
  });
}

/** The parts of a path that leads down from where it begins, else null. */
function safeRelativeParts(value: string): string[] | null {
  const path = value.replaceAll("\\", "/");
  const parts = path.split("/").filter(Boolean);
  const leadsOut = /^(\/|[a-z]:)/i.test(path) || parts.some((part) => part === "." || part === "..");
  return leadsOut || parts.length === 0 ? null : parts;
}

function safeName(value: unknown, fallback: string): string {
  return sanitizeManagedSegment(textOf(value), fallback);
}

function cleanText(value: unknown, maxLength: number): string {
  return textOf(value).replace(MEANINGLESS, "").slice(0, maxLength);
}

function textOf(value: unknown): string {
  return String(value ?? "");
}

/** The first one when the value is something else. */
function oneOf<Value>(values: readonly [Value, ...Value[]], value: unknown): Value {
  return values.find((one) => one === value) ?? values[0];
}
