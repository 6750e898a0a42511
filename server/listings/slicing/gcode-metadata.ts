/*
 * Reads weight, printing time, extruder use and support from the comments of a G-code file. Only a
 * window at each end of the file is loaded, and the patterns then search the joined text. Weight
 * and time each have several sources, tried in a fixed order until one gives more than 0. What
 * can't be found comes out as 0, an empty list or false, not as an error.
 */
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { whenScannedSync } from "../../files/held-files.ts";

/** What a slicer says of a print in the comments of its G-code. */
export interface GcodeMetadata {
  grams: number;
  seconds: number;
  filamentUsed: ExtruderUse[];
  supportUsed: boolean;
}

interface ExtruderUse {
  /** Its place in the slicer's list, from 0. */
  extruder: number;
  grams: number;
}

/** The comments stand before and behind the moves, which can be a thousand times as long. */
const WINDOW_BYTES = 64 * 1024;
const GRAMS_PER_MM3 = 1.25 / 1000;
/**
 * The cross-section in mm², about 2.405. A length of 3772.85 mm thus gives about 9075 mm³, and at
 * 0.00125 g each 11.3 g.
 */
const FILAMENT_MM2 = Math.PI * (1.75 / 2) ** 2;

/**
 * Has no line break in it, so a list ends with its line.
 */
const NUMBERS = String.raw`([\d., \t]+)`;
/**
 * The key is pattern source, so brackets in it must come escaped. Each blank in it matches any run
 * of white space.
 */
const comment = (key: string, value: string) =>
  new RegExp(String.raw`;\s*${key.replaceAll(" ", String.raw`\s+`)}\s*=\s*${value}`, "i");

const TOTAL_GRAMS = comment(String.raw`total filament used \[g\]`, NUMBERS);
/**
 * The key must follow the semicolon directly, so a "total filament used" line isn't taken for an
 * extruder list.
 */
const GRAMS = comment(String.raw`filament used \[g\]`, NUMBERS);
const LENGTHS_MM = comment(String.raw`filament used \[mm\]`, NUMBERS);
const LENGTH = comment("filament used", String.raw`([\d.]+)\s*(mm|m)\b`);
const VOLUME_MM3 = /;FILAMENT:\s*([\d.]+)/i;
/**
 * Every part of the time is optional, so "= ?" still matches, with all groups undefined.
 */
const PRINTING_TIME = comment(
  String.raw`estimated printing time[^=\n]*`,
  String.raw`(?:(\d+)d\s*)?(?:(\d+)h\s*)?(?:(\d+)m\s*)?(?:(\d+)s)?`,
);
const SECONDS = /;TIME:\s*(\d+)/i;
const SUPPORT = [comment("support_material", "1"), comment("support_interface_layers", "[1-9]")];

export function parseGcodeMetadata(path: string): GcodeMetadata {
  const text = readWindow(path);
  // Numbered before the zeros are filtered out: "0.00, 5.67, 1.5" must leave extruders 1 and 2,
  // not 0 and 1.
  const filamentUsed = readNumbers(GRAMS, text).map((grams, extruder) => ({ extruder, grams }));
  return {
    grams: Math.round(readGrams(text) * 10) / 10,
    seconds: readSeconds(text),
    filamentUsed: filamentUsed.filter(({ grams }) => grams > 0),
    supportUsed: SUPPORT.some((pattern) => pattern.test(text)),
  };
}

/** The first that the slicer knows. Without the filament's density it names a weight of 0, but still a length. */
function readGrams(text: string): number {
  // A sum of 0 has to fall through to the next source, which ?? wouldn't do.
  return (
    sum(readNumbers(TOTAL_GRAMS, text)) ||
    sum(readNumbers(GRAMS, text)) ||
    sum(readNumbers(LENGTHS_MM, text)) * FILAMENT_MM2 * GRAMS_PER_MM3 ||
    readLengthMm(text) * FILAMENT_MM2 * GRAMS_PER_MM3 ||
    sum(readNumbers(VOLUME_MM3, text)) * GRAMS_PER_MM3
  );
}

function readLengthMm(text: string): number {
  const [, length = "0", unit] = LENGTH.exec(text) ?? [];
  return toNumber(length) * (unit?.toLowerCase() === "m" ? 1000 : 1);
}

function readSeconds(text: string): number {
  // Missing groups become NaN here, which the || 0 below turns into 0. For "1h 21m 30s" that makes
  // 3600 + 1260 + 30 = 4890.
  const [, days, hours, minutes, seconds] = (PRINTING_TIME.exec(text) ?? []).map(Number);
  const written = (days || 0) * 86_400 + (hours || 0) * 3600 + (minutes || 0) * 60 + (seconds || 0);
  return written || Number(SECONDS.exec(text)?.[1] ?? 0);
}

/** The numbers of the first such comment, one for each extruder. */
function readNumbers(pattern: RegExp, text: string): number[] {
  // Blanks at the ends of the list leave empty pieces, which are dropped. A written "0.00" is
  // still text at this point and keeps its place.
  const pieces = pattern.exec(text)?.[1]?.split(/[,\s]+/) ?? [];
  return pieces.filter(Boolean).map(toNumber);
}

function toNumber(text: string): number {
  return Number.parseFloat(text) || 0;
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}

function readWindow(path: string): string {
  const file = whenScannedSync(() => openSync(path, "r"));
  try {
    const { size } = fstatSync(file);
    // The second piece never starts inside the first, and for a file of up to 64 KiB it is empty.
    // The line between them keeps a number cut off at the end of the first from running into the
    // second.
    return `${readPiece(0)}\n---\n${readPiece(Math.max(WINDOW_BYTES, size - WINDOW_BYTES))}`;
  } finally {
    closeSync(file);
  }

  function readPiece(start: number): string {
    const piece = Buffer.alloc(WINDOW_BYTES);
    // Decodes only the bytes that were read, not the zeros left in the buffer.
    return piece.toString("utf8", 0, readSync(file, piece, 0, WINDOW_BYTES, start));
  }
}
