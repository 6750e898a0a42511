/*
 * Decides from a file's own bytes which image format it holds, and reports that as a Finding.
 * recognizeImage filters by what the file claims to be, bounds its size, reads it whole and lets
 * pickParser choose by the first bytes; the claimed name or MIME type picks the parser for SVG
 * alone. The parser's verdict then goes through toFinding, while a file that gets no parser goes
 * to withoutParser. The results that aren't a recognition are built on unread, so a reason stands
 * both in the warnings and as the fallback reason.
 */
import { readFileSync, statSync } from "node:fs";
import { dottedExtension, type Finding, formatByName } from "../recognition.ts";
import { parseBmp } from "./bmp.ts";
import type { ImageFormat, ImageVerdict } from "./image-verdict.ts";
import { parseJpeg } from "./jpeg.ts";
import { parsePng } from "./png.ts";
import { parseSvg } from "./svg.ts";

const MAX_IMAGE_BYTES = 8 * 1024 * 1024;

/** The formats that a parser reads, by extension. */
const PARSED_EXTENSIONS = new Map<string, ImageFormat>([
  [".png", "PNG"],
  [".jpg", "JPEG"],
  [".jpeg", "JPEG"],
  [".bmp", "BMP"],
  [".svg", "SVG"],
]);
const OTHER_EXTENSIONS = [".tif", ".tiff", ".heic", ".heif", ".avif", ".psd"];

export interface DeclaredFile {
  filePath: string;
  mimeType: string;
  assetType: string;
}

export function imageCandidate({ filePath, mimeType, assetType }: DeclaredFile): boolean {
  const extension = dottedExtension(filePath);
  const hasImageName = PARSED_EXTENSIONS.has(extension) || OTHER_EXTENSIONS.includes(extension);
  return hasImageName || mimeType.startsWith("image/") || assetType === "image";
}

/** Proves what an image is from its whole content, without decoding a pixel. Null for files that claim to be no image. */
export function recognizeImage(file: DeclaredFile): Finding | null {
  // A 3D model is turned away first, even when its name or MIME type is that of an image.
  if (file.assetType === "3d_model" || !imageCandidate(file)) return null;
  try {
    const { size } = statSync(file.filePath);
    // The size is checked before the read because the whole file goes into memory. Exactly
    // 8,388,608 bytes still pass.
    if (size === 0 || size > MAX_IMAGE_BYTES)
      return unread("rejected", 0.95, "bounded_image_size", "image_size_invalid");
    const bytes = readFileSync(file.filePath);
    const parse = pickParser(bytes, file);
    return parse ? toFinding(parse(bytes), file) : withoutParser(file);
  } catch {
    // A parser that throws ends here too, not just a failed read, so the answer is "unavailable"
    // with confidence 0 and not a rejection.
    return unread("unavailable", 0, "worker_image_boundary", "image_unavailable");
  }
}

function pickParser(bytes: Buffer, { filePath, mimeType }: DeclaredFile): ((bytes: Buffer) => ImageVerdict) | null {
  // Latin-1 turns each byte into one character, so 0x89 and 0xff can be compared as written. A
  // file of fewer than eight bytes gives a shorter string.
  const start = bytes.toString("latin1", 0, 8);
  if (start === "\x89PNG\r\n\x1a\n") return parsePng;
  if (start.startsWith("\xff\xd8")) return parseJpeg;
  if (start.startsWith("BM")) return parseBmp;
  // SVG is text without a fixed signature, so the claim decides, but only after the binary
  // signatures: PNG bytes named .svg still go to parsePng.
  return dottedExtension(filePath) === ".svg" || /svg\+xml/i.test(mimeType) ? parseSvg : null;
}

function toFinding(verdict: ImageVerdict, { filePath }: DeclaredFile): Finding {
  const { format: detectedFormat, method: detectionMethod } = verdict;
  if (!verdict.isAccepted) {
    // The spread has to come first, or the null format from unread would replace the detected one.
    return { ...unread("rejected", 0.95, detectionMethod, verdict.reason), detectedFormat };
  }
  // An extension outside the map can't contradict the content and counts as expected. PNG bytes
  // named .jpg get 0.8 and a warning; the same bytes named .tif get 0.99.
  const isExpected = (PARSED_EXTENSIONS.get(dottedExtension(filePath)) ?? detectedFormat) === detectedFormat;
  return {
    status: "recognized",
    detectedFormat,
    confidence: isExpected ? 0.99 : 0.8,
    detectionMethod,
    parserUsed: verdict.parser,
    warnings: isExpected ? verdict.warnings : [...verdict.warnings, "declared_extension_mismatch"],
    properties: verdict.properties,
  };
}

function withoutParser({ filePath }: DeclaredFile): Finding {
  const extension = dottedExtension(filePath);
  if (OTHER_EXTENSIONS.includes(extension)) {
    return {
      ...unread("unsupported", 0.95, "extension_mime", "no_safe_parser"),
      detectedFormat: formatByName(filePath),
      warnings: ["image_parser_unavailable"],
    };
  }
  // A .png without a known signature contradicts its own name and is rejected. A file that only
  // its MIME or asset type calls an image is merely unsupported.
  const status = PARSED_EXTENSIONS.has(extension) ? "rejected" : "unsupported";
  return unread(status, 0.8, "extension_magic", "image_magic_unrecognized");
}

function unread(status: Finding["status"], confidence: number, detectionMethod: string, reason: string): Finding {
  return {
    status,
    detectedFormat: null,
    confidence,
    detectionMethod,
    parserUsed: null,
    warnings: [reason],
    fallbackReason: reason,
    properties: null,
  };
}
