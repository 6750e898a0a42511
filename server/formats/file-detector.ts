import { statSync } from "node:fs";
import { type AssetType, EXT_MAP } from "../../common/asset-types.ts";
import { readHead } from "./file-head.ts";
import { formatBySignature } from "./file-signatures.ts";
import { dottedExtension, formatByName, sortedWarnings, UNSUPPORTED_3MF_EXTENSION } from "./recognition.ts";
import { openBinaryStl, STL_HEADER_BYTES } from "./stl-reader.ts";
import { MAX_3MF_BYTES, MIN_3MF_BYTES, readPackageDirectory, STORED } from "./threemf/threemf-directory.ts";
import { decodeUtf8 } from "./utf8-text.ts";

const MAX_DETECT_BYTES = 1024 * 1024;
const SVG_WINDOW_BYTES = 64 * 1024;

export interface DetectionResult {
  status: "recognized" | "unsupported" | "rejected";
  assetType: AssetType;
  detectedFormat: string | null;
  declaredExtension: string | null;
  confidence: number;
  supportLevel: "bounded" | "degraded";
  parserUsed: string | null;
  properties: Record<string, unknown> | null;
  warnings: string[];
  degradedReason: string | null;
}

/** Decides from its bytes what a file is. Reads no more than 65 MiB of it and inflates nothing. */
export function detectFile({ filePath, mimeType = "" }: { filePath: string; mimeType?: string }): DetectionResult {
  const verdict = judge(filePath, mimeType);
  return {
    status: verdict.status,
    assetType: verdict.assetType,
    detectedFormat: verdict.detectedFormat,
    declaredExtension: declaredExtension(filePath),
    confidence: verdict.confidence,
    supportLevel: verdict.status === "unsupported" ? "degraded" : "bounded",
    parserUsed: verdict.parserUsed ?? null,
    properties: verdict.properties ?? null,
    warnings: sortedWarnings(verdict.warnings ?? []),
    degradedReason: verdict.degradedReason ?? null,
  };
}

type Verdict = Pick<DetectionResult, "status" | "assetType" | "detectedFormat" | "confidence"> &
  Partial<Pick<DetectionResult, "parserUsed" | "properties" | "warnings" | "degradedReason">>;

/** What the checks look at: the file's size and its first bytes. */
interface Sample {
  filePath: string;
  extension: string | null;
  sizeBytes: number;
  head: Buffer;
}

function judge(filePath: string, mimeType: string): Verdict {
  const extension = declaredExtension(filePath);
  const sizeBytes = fileSize(filePath);
  if (sizeBytes === null) return degraded("other", null, "file_unavailable", 0);
  if (!Number.isSafeInteger(sizeBytes) || sizeBytes <= 0) return rejected(extension, "file_size_invalid");
  const sample = { filePath, extension, sizeBytes, head: readHead(filePath, MAX_DETECT_BYTES) };
  return (
    detect3mf(sample) ??
    detectSignature(sample) ??
    detectSvg(sample) ??
    detectBinaryStl(sample) ??
    detectAsciiStl(sample) ??
    detectObj(sample) ??
    trustMimeType(mimeType) ??
    trustExtension(sample) ??
    degraded("other", null, "unknown_format", 0.1, ["unknown_format"])
  );
}

function exact(assetType: AssetType, detectedFormat: string, parserUsed: string, confidence: number): Verdict {
  return { status: "recognized", assetType, detectedFormat, confidence, parserUsed, properties: {} };
}

function degraded(
  assetType: AssetType,
  detectedFormat: string | null,
  degradedReason: string,
  confidence: number,
  warnings: string[] = [],
): Verdict {
  return { status: "unsupported", assetType, detectedFormat, confidence, warnings, degradedReason };
}

function rejected(extension: string | null, degradedReason: string): Verdict {
  const assetType = typeForExtension(extension);
  return { status: "rejected", assetType, detectedFormat: null, confidence: 0.95, degradedReason };
}

function detect3mf({ filePath, extension, sizeBytes }: Sample): Verdict | null {
  const container = inspect3mf(filePath, sizeBytes);
  if (!container) return null;
  const { modelParts, namespaces } = container;
  const properties = { isZip: true, modelEntryCount: modelParts, extensionNamespaces: namespaces };
  if (namespaces.includes(UNSUPPORTED_ROOT)) {
    const reason = UNSUPPORTED_3MF_EXTENSION;
    return { ...degraded("3d_model", "3MF", reason, 0.5, [reason]), properties };
  }
  const verdict = exact("3d_model", "3MF", "3mf_container_directory", 0.98);
  return { ...verdict, properties, warnings: mismatchUnless(extension === "3mf") };
}

/** Recognizes only packages whose members are all stored uncompressed; null for every other file. */
function inspect3mf(filePath: string, sizeBytes: number): { modelParts: number; namespaces: string[] } | null {
  if (sizeBytes < MIN_3MF_BYTES || sizeBytes > MAX_3MF_BYTES) return null;
  const bytes = readHead(filePath, sizeBytes);
  if (bytes.length !== sizeBytes) return null;
  try {
    const { members, modelParts } = readPackageDirectory(bytes, { maxDirectoryBytes: MAX_DETECT_BYTES });
    if (members.some(({ method, hasPlainSizes }) => method !== STORED || !hasPlainSizes)) return null;
    const namespaces = partNamespaces(members.map(({ name }) => name));
    return namespaces && { modelParts, namespaces };
  } catch {
    return null; // no 3MF package: the next checks have their turn
  }
}

const UNSUPPORTED_ROOT = "unsupported_extension";
const SUPPORTED_3MF_PART_ROOTS = new Map([
  ["3d", "3D"],
  ["_rels", "_rels"],
  ["metadata", "Metadata"],
  ["thumbnail", "Thumbnail"],
]);

/** The top folders that a package uses; null when it spells one in two ways or keeps relations where none belong. */
function partNamespaces(names: readonly string[]): string[] | null {
  const spellings = new Map<string, string>();
  for (const name of names) {
    if (name === "[Content_Types].xml") continue;
    const root = name.split("/", 1)[0]!;
    const key = root.toLowerCase();
    if (key === "_rels" && name !== "_rels/.rels") return null;
    if ((spellings.get(key) ?? root) !== root) return null;
    spellings.set(key, root);
  }
  const namespaces = [...spellings.keys()].map((key) => SUPPORTED_3MF_PART_ROOTS.get(key) ?? UNSUPPORTED_ROOT);
  return [...new Set(namespaces)].sort();
}

function detectSignature({ head }: Sample): Verdict | null {
  const fact = formatBySignature(head);
  return fact && exact(...fact, 0.99);
}

function detectSvg({ head }: Sample): Verdict | null {
  const text = head.toString("utf8", 0, SVG_WINDOW_BYTES).trimStart();
  return /^<svg(?:\s|\/?>)/i.test(text) ? exact("image", "SVG", "svg_bounded_markup", 0.95) : null;
}

function detectBinaryStl({ extension, sizeBytes, head }: Sample): Verdict | null {
  if (!isMeshName(extension) || head.length < STL_HEADER_BYTES) return null;
  const { triangles, expectedBytes } = openBinaryStl(head);
  if (triangles === 0 || sizeBytes !== expectedBytes) return null;
  const verdict = exact("3d_model", "STL-Binary", "stl_binary_exact_length", 1);
  return { ...verdict, warnings: mismatchUnless(extension === "stl") };
}

function detectAsciiStl({ extension, sizeBytes, head }: Sample): Verdict | null {
  if (!isMeshName(extension) || sizeBytes > MAX_DETECT_BYTES || !validAsciiStl(head)) return null;
  const verdict = exact("3d_model", "STL-ASCII", "stl_ascii_syntax", 1);
  return { ...verdict, warnings: mismatchUnless(extension === "stl") };
}

function detectObj({ sizeBytes, head }: Sample): Verdict | null {
  const isObj = sizeBytes <= MAX_DETECT_BYTES && validObjLexical(head);
  return isObj ? exact("3d_model", "OBJ", "obj_lexical_bounded", 0.9) : null;
}

function validAsciiStl(head: Buffer): boolean {
  const text = decodeUtf8(head)?.trimEnd();
  if (text === undefined) return false;
  const marks = [/^\s*solid(?:\s|$)/i, /facet\s+normal/i, /vertex\s/i, /endfacet/i, /endsolid(?:\s|$)/i];
  return marks.every((mark) => mark.test(text));
}

const OBJ_LINES = [lineWith(/v(?:\s+[\d+\-.eE]+){3}/), lineWith(/v[nt]\s/), lineWith(/f\s+\S+\s+\S+\s+\S/)];

function validObjLexical(head: Buffer): boolean {
  const text = decodeUtf8(head);
  return text !== null && OBJ_LINES.every((line) => line.test(text));
}

/** The blanks before it don't include line breaks: else a megabyte of empty lines is gone through once for each of them. */
function lineWith(beginning: RegExp): RegExp {
  return new RegExp(`^[^\\S\\n\\r\\u2028\\u2029]*${beginning.source}`, "m");
}

const MIME_FACTS = new Map<string, readonly [AssetType, string]>([
  ["model/stl", ["3d_model", "STL"]],
  ["model/3mf", ["3d_model", "3MF"]],
  ["application/3mf", ["3d_model", "3MF"]],
  ["application/vnd.ms-package.3dmanufacturing-3dmodel+xml", ["3d_model", "3MF"]],
  ["image/bmp", ["image", "BMP"]],
  ["image/tiff", ["image", "TIFF"]],
  ["image/avif", ["image", "AVIF"]],
  ["image/heic", ["image", "HEIC"]],
  ["image/heif", ["image", "HEIC"]],
  ["image/vnd.adobe.photoshop", ["image", "PSD"]],
  ["image/svg+xml", ["image", "SVG"]],
  ["video/mp4", ["video", "MP4"]],
  ["application/x-tar", ["archive", "TAR"]],
  ["application/gzip", ["archive", "GZIP"]],
  ["application/x-bzip2", ["archive", "BZIP2"]],
  ["application/x-xz", ["archive", "XZ"]],
  ["application/zstd", ["archive", "ZSTANDARD"]],
]);

function trustMimeType(mimeType: string): Verdict | null {
  const fact = MIME_FACTS.get(mimeType.toLowerCase());
  return fact ? degraded(...fact, "mime_without_signature", 0.5, ["mime_signature_unverified"]) : null;
}

function trustExtension({ filePath, extension }: Sample): Verdict | null {
  if (extension === null || !(extension in EXT_MAP)) return null;
  const reason = "declared_extension_unverified";
  return degraded(typeForExtension(extension), formatByName(filePath), reason, 0.25, ["extension_unverified"]);
}

/** Without a name to support it, any file of the right length would pass for a mesh. */
function isMeshName(extension: string | null): boolean {
  return extension === "stl" || extension === "obj";
}

function mismatchUnless(isExpected: boolean): string[] {
  return isExpected ? [] : ["extension_signature_mismatch"];
}

function typeForExtension(extension: string | null): AssetType {
  return EXT_MAP[extension ?? ""] ?? "other";
}

function declaredExtension(filePath: string): string | null {
  return dottedExtension(filePath).slice(1) || null;
}

function fileSize(filePath: string): number | null {
  try {
    return statSync(filePath).size;
  } catch {
    return null;
  }
}
