import { extname } from "node:path";

export type Properties = Record<string, unknown>;

const RECOGNITION_STATUSES = ["recognized", "unsupported", "rejected", "unavailable"] as const;
type RecognitionStatus = (typeof RECOGNITION_STATUSES)[number];

/** What one reader found out about a file. */
export interface Finding {
  status: RecognitionStatus;
  detectedFormat: string | null;
  confidence: number;
  detectionMethod: string;
  parserUsed: string | null;
  warnings?: readonly string[];
  /** Why the file wasn't recognized. */
  fallbackReason?: string | null;
  /** What the library keeps of the file. */
  properties: Properties | null;
  /** What it keeps instead of an invalid container's missing properties. */
  invalidContainer?: Properties;
}

/** The verdict on a file as others get it, with its keys in this order. */
export interface RecognitionRecord {
  schemaVersion: 1;
  status: RecognitionStatus;
  declaredExtension: string | null;
  detectedFormat: string | null;
  confidence: number;
  detectionMethod: string;
  parserUsed: string | null;
  warnings: string[];
  fallbackReason: string | null;
  properties: Properties | null;
}

const RECOGNITION_KEYS: readonly (keyof RecognitionRecord)[] = [
  "schemaVersion",
  "status",
  "declaredExtension",
  "detectedFormat",
  "confidence",
  "detectionMethod",
  "parserUsed",
  "warnings",
  "fallbackReason",
  "properties",
];

/** The reason of a sound 3MF package that uses more than the standard: the one refusal whose facts are still told. */
export const UNSUPPORTED_3MF_EXTENSION = "unsupported_3mf_extension";

export function recognitionRecord(filePath: string | null, finding: Finding): RecognitionRecord {
  const { status, fallbackReason = null } = finding;
  const tellsProperties = status === "recognized" || fallbackReason === UNSUPPORTED_3MF_EXTENSION;
  return checked({
    schemaVersion: 1,
    status,
    declaredExtension: filePath === null ? null : dottedExtension(filePath) || null,
    detectedFormat: finding.detectedFormat,
    confidence: finding.confidence,
    detectionMethod: finding.detectionMethod,
    parserUsed: finding.parserUsed,
    warnings: sortedWarnings(finding.warnings ?? []),
    fallbackReason,
    properties: tellsProperties ? finding.properties : null,
  });
}

/** The record leaves the program's own types behind when it is posted or stored, so a faulty one is stopped here. */
function checked(record: RecognitionRecord): RecognitionRecord {
  const { status, confidence, parserUsed } = record;
  if (!RECOGNITION_STATUSES.includes(status)) throw new Error("recognition_status");
  if (!(confidence >= 0 && confidence <= 1)) throw new Error("recognition_confidence");
  if (parserUsed !== null && typeof parserUsed !== "string") throw new Error("recognition_parser");
  if (Object.keys(record).join() !== RECOGNITION_KEYS.join()) throw new Error("recognition_schema");
  return record;
}

export function sortedWarnings(warnings: readonly string[]): string[] {
  return [...new Set(warnings)].sort();
}

/** ".stl" for "Cube.STL", the empty text for a name without an extension. */
export function dottedExtension(filePath: string): string {
  return extname(filePath).toLowerCase();
}

/** "STL" for "Cube.stl", the empty text for a name without an extension. */
export function formatByName(filePath: string): string {
  return extname(filePath).slice(1).toUpperCase();
}
