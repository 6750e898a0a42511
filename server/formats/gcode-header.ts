import { readHead } from "./file-head.ts";

/** What a slicer notes in the comments before the first move. */
export interface GcodeMeta {
  printTimeRaw?: string;
  filamentGrams?: number;
  filamentMm?: number;
  layerCount?: number;
  layerHeightMm?: number;
  nozzleDiameterMm?: number;
  filamentType?: string;
}

interface GcodeThumbnail {
  width: number;
  height: number;
  base64: string;
}

const HEADER_READ_BYTES = 4 * 1024 * 1024;

/** The beginning of a G-code file; the toolpath behind it can be a hundred times as long. */
export function readHeaderChunk(absPath: string): string {
  return readHead(absPath, HEADER_READ_BYTES).toString("utf8");
}

/** The picture with the most pixels; of equal ones the first. */
export function bestThumbnail(text: string): GcodeThumbnail | undefined {
  const pixels = ({ width, height }: GcodeThumbnail) => width * height;
  return extractThumbnails(text).reduce<GcodeThumbnail | undefined>(
    (best, thumbnail) => (best && pixels(best) >= pixels(thumbnail) ? best : thumbnail),
    undefined,
  );
}

const THUMBNAIL_END = "; thumbnail end";

function extractThumbnails(text: string): GcodeThumbnail[] {
  const thumbnails: GcodeThumbnail[] = [];
  const begin = /; thumbnail begin (\d+)x(\d+) \d+\r?\n/g;
  for (let marker = begin.exec(text); marker; marker = begin.exec(text)) {
    const end = text.indexOf(THUMBNAIL_END, begin.lastIndex);
    if (end < 0) break;
    const lines = text.slice(begin.lastIndex, end).split(/\r?\n/);
    const base64 = lines
      .map((line) => line.replace(/^;\s?/, ""))
      .join("")
      .trim();
    if (base64) thumbnails.push({ width: Number(marker[1]), height: Number(marker[2]), base64 });
    begin.lastIndex = end;
  }
  return thumbnails;
}

const BLANKS = String.raw`[ \t]*`;
const DECIMAL = String.raw`[\d.]+`;

/** A comment's key and value; of several that fit, the first in the file counts. */
const comment = (key: string, value: string, separator = "[:=]") =>
  new RegExp(`;${BLANKS}(?:${key})${separator}${BLANKS}(${value})`, "i");

const TEXTS = {
  printTimeRaw: comment(
    // Slicers put the print mode between the key and the time.
    `(?:estimated|model) printing time.{0,200}?|total estimated time${BLANKS}`,
    String.raw`[\dhms][\dhms \t]*`,
  ),
  filamentType: comment(`filament_type${BLANKS}`, String.raw`\w+`, "="),
};

const NUMBERS = {
  filamentGrams: comment(String.raw`(?:total filament weight|filament used) \[g\]${BLANKS}`, DECIMAL),
  filamentMm: comment(String.raw`filament used \[mm\]${BLANKS}`, DECIMAL),
  layerCount: comment(`total layer number${BLANKS}`, String.raw`\d+`),
  layerHeightMm: comment(`layer_height${BLANKS}`, DECIMAL, "="),
  nozzleDiameterMm: comment(`nozzle_diameter${BLANKS}`, DECIMAL, "="),
};

export function extractMeta(text: string): GcodeMeta {
  const numbers = readComments(text, NUMBERS).map(([field, value]) => [field, Number.parseFloat(value)]);
  return Object.fromEntries([...readComments(text, TEXTS), ...numbers]);
}

function readComments(text: string, patterns: Record<string, RegExp>): [field: string, value: string][] {
  return Object.entries(patterns).flatMap(([field, pattern]) => {
    const value = pattern.exec(text)?.[1];
    return value === undefined ? [] : [[field, value.trim()]];
  });
}
