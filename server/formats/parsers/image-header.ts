/*
 * Reads an image's format, width and height from fixed places in its header, for a quick
 * description. Whatever isn't found becomes null, and a file that can't be read is just an "Image"
 * without a size.
 */
import { statSync } from "node:fs";
import { readHead } from "../file-head.ts";
import type { Properties } from "../recognition.ts";
import { findJPEGSOF } from "./jpeg.ts";

const JPEG_WINDOW_BYTES = 64 * 1024;

/** An image's format and size as its first bytes state them; nothing is validated. */
export function analyzeImage(filePath: string): Properties {
  try {
    const sizeBytes = statSync(filePath).size;
    // 24 bytes reach exactly to the end of a PNG's height, the furthest field read from this head.
    const { format, width = null, height = null } = readHeader(readHead(filePath, 24), filePath);
    return { format, width, height, sizeBytes };
  } catch {
    return { format: "Image" };
  }
}

function readHeader(head: Buffer, filePath: string): { format: string; width?: number; height?: number } {
  const text = head.toString("latin1");
  if (text.startsWith("\x89PNG")) {
    const size = head.length < 24 ? {} : { width: head.readUInt32BE(16), height: head.readUInt32BE(20) };
    return { format: "PNG", ...size };
  }
  // Metadata of any length may precede a JPEG's frame, so a larger piece is read for it.
  if (text.startsWith("\xff\xd8")) return { format: "JPEG", ...findJPEGSOF(readHead(filePath, JPEG_WINDOW_BYTES)) };
  if (text.startsWith("RIFF") && text.startsWith("WEBP", 8)) return { format: "WEBP" };
  if (text.startsWith("GIF")) {
    const size = head.length < 10 ? {} : { width: head.readUInt16LE(6), height: head.readUInt16LE(8) };
    return { format: "GIF", ...size };
  }
  return { format: "Image" };
}
