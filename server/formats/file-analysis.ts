import { type DetectionResult, detectFile } from "./file-detector.ts";
import { analyzeArchive } from "./parsers/archive.ts";
import { analyzeDocument } from "./parsers/document.ts";
import { type DeclaredFile, imageCandidate, recognizeImage } from "./parsers/image.ts";
import { analyzeImage } from "./parsers/image-header.ts";
import { analyzeMedia } from "./parsers/media.ts";
import { analyzeStl } from "./parsers/stl.ts";
import { analyze3mfFile, invalid3mf } from "./parsers/threemf.ts";
import {
  dottedExtension,
  type Finding,
  formatByName,
  type Properties,
  type RecognitionRecord,
  recognitionRecord,
  UNSUPPORTED_3MF_EXTENSION,
} from "./recognition.ts";

export interface AnalysisRequest extends DeclaredFile {
  /** "analyze" asks for what the library keeps of a file, "recognize" for a verdict on what the file is. */
  mode: "analyze" | "recognize";
}

export interface AnalysisResult {
  recognition: RecognitionRecord;
  properties: Properties | null;
}

/** Examines one file with every bounded reader that may know it. It blocks, so only the analysis worker calls it. */
export function analyzeFile(request: AnalysisRequest): AnalysisResult {
  const finding = dispatch(request);
  const kept = request.mode === "analyze" ? finding.invalidContainer : undefined;
  return { recognition: recognitionRecord(request.filePath, finding), properties: kept ?? finding.properties };
}

function dispatch(file: AnalysisRequest): Finding {
  const isRecognition = file.mode === "recognize";
  const detection = isRecognition || dottedExtension(file.filePath) === ".3mf" ? detectFile(file) : null;
  if (detection?.degradedReason === UNSUPPORTED_3MF_EXTENSION) return detectorResult(detection);
  return (isRecognition ? byContent(file, detection!) : byImageHeader(file)) ?? byDeclaration(file);
}

/** The way of a file that is recognized: its content decides, and only what no check knows is left to its name. */
function byContent(file: DeclaredFile, detection: DetectionResult): Finding | null {
  const { filePath, mimeType } = file;
  const extension = dottedExtension(filePath);
  const isRecognized = detection.status === "recognized";
  if (extension === ".stl") return mergeDetector(detection, analyzeStl(filePath));
  if (extension === ".3mf") return isRecognized ? analyze3mfFile(filePath, mimeType) : invalid3mf("container_invalid");
  if (detection.status === "rejected") return detectorResult(detection);
  if (isRecognized) {
    const parse = PARSERS_BY_CONTENT[detection.detectedFormat!];
    return parse ? mergeDetector(detection, parse(file)) : detectorResult(detection);
  }
  const isHopeless = detection.degradedReason === "unknown_format" || file.assetType === "3d_model";
  return isHopeless ? detectorResult(detection) : null;
}

type Parser = (file: DeclaredFile) => Finding;

const parseStl: Parser = ({ filePath }) => analyzeStl(filePath);
const parseImage: Parser = (file) => recognizeImage({ ...file, assetType: "image" })!;

const PARSERS_BY_CONTENT: Readonly<Record<string, Parser>> = {
  "STL-Binary": parseStl,
  "STL-ASCII": parseStl,
  "3MF": ({ filePath, mimeType }) => analyze3mfFile(filePath, mimeType),
  PNG: parseImage,
  JPEG: parseImage,
  BMP: parseImage,
  SVG: parseImage,
  TIFF: parseImage,
  PSD: parseImage,
  PSB: parseImage,
  HEIC: parseImage,
  AVIF: parseImage,
};

function byImageHeader(file: DeclaredFile): Finding | null {
  return file.assetType !== "3d_model" && imageCandidate(file) ? ordinary(analyzeImage(file.filePath)) : null;
}

/** The way of every other file: what it is said to be decides who reads it. */
function byDeclaration(file: DeclaredFile): Finding {
  const { filePath, mimeType, assetType } = file;
  const image = recognizeImage(file);
  if (image) return image;
  const model = recognize3D(file);
  if (model) return model;
  if (mimeType === "application/pdf" || assetType === "document") return ordinary(analyzeDocument(filePath));
  if (mimeType.startsWith("video/") || assetType === "video") return ordinary(analyzeMedia(filePath, "video"));
  if (mimeType.startsWith("audio/") || assetType === "audio") return ordinary(analyzeMedia(filePath, "audio"));
  if (assetType === "archive") return ordinary(analyzeArchive(filePath));
  return ordinary({ format: formatByName(filePath) });
}

const OTHER_3D_EXTENSIONS = [
  ".dxf",
  ".plt",
  ".hpgl",
  ".gcode",
  ".gco",
  ".ngc",
  ".nc",
  ".svg",
  ".obj",
  ".step",
  ".stp",
  ".igs",
  ".iges",
];

function recognize3D({ filePath, mimeType, assetType }: DeclaredFile): Finding | null {
  const extension = dottedExtension(filePath);
  if (extension === ".stl") return analyzeStl(filePath);
  if (extension === ".3mf") return analyze3mfFile(filePath, mimeType);
  const isListed = OTHER_3D_EXTENSIONS.includes(extension);
  if (!isListed && assetType !== "3d_model") return null;
  const format = formatByName(filePath);
  return {
    status: "unsupported",
    detectedFormat: format || null,
    confidence: isListed ? 0.95 : 0.5,
    detectionMethod: "extension_mime",
    parserUsed: null,
    warnings: ["non_stl_3d_format"],
    fallbackReason: "non_stl_format",
    properties: { format: format || "3D", recognitionStatus: "unsupported" },
  };
}

/** The detection's own verdict, for what no parser reads. */
function detectorResult(detection: DetectionResult): Finding {
  const { status, detectedFormat, confidence, parserUsed, warnings, degradedReason } = detection;
  const tellsProperties = status === "recognized" || degradedReason === UNSUPPORTED_3MF_EXTENSION;
  return {
    status,
    detectedFormat,
    confidence,
    detectionMethod: parserUsed ?? "file_detector",
    parserUsed,
    warnings,
    fallbackReason: degradedReason,
    properties: tellsProperties ? (detection.properties ?? {}) : null,
  };
}

/** What both recognized keeps the detection's format and the parser's facts; else the parser's word stands. */
function mergeDetector(detection: DetectionResult, finding: Finding): Finding {
  if (detection.status !== "recognized" || finding.status !== "recognized") return finding;
  return {
    ...finding,
    detectedFormat: detection.detectedFormat,
    confidence: detection.confidence,
    detectionMethod: detection.parserUsed!,
    warnings: [...detection.warnings, ...(finding.warnings ?? [])],
  };
}

/** Files that the library describes but doesn't vouch for. */
function ordinary(properties: Properties): Finding {
  return {
    status: "unsupported",
    detectedFormat: null,
    confidence: 0.2,
    detectionMethod: "asset_dispatch",
    parserUsed: null,
    warnings: ["format_not_in_recognition_scope"],
    fallbackReason: "outside_recognition_scope",
    properties,
  };
}
