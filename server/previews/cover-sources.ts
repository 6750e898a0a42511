import { readFile, stat } from "node:fs/promises";
import { extname } from "node:path";
import { openLargeArchive } from "../files/archive-reader.ts";
import { isIgnorableImportPath } from "../files/import-file-filter.ts";
import { renderStlToPng } from "./headless-stl.ts";
import { type ProgramLimits, runProgram } from "./run-program.ts";

export const IMAGE_EXTS = [".png", ".jpg", ".jpeg", ".webp", ".gif", ".bmp", ".tiff", ".heic"];

/**
 * The ways to the picture of a file, by the names of the adapters that take them. Where there is none they answer null or
 * fail. They take long: outside of tests only the cover worker goes them.
 */
export const COVER_SOURCES = {
  "3mf": packageThumbnail,
  image: fileItself,
  zip: firstImageInArchive,
  pdf: firstPage,
  "ffmpeg-video": videoFrame,
  "ffmpeg-audio": waveform,
  "3d-headless": (filePath: string) => renderStlToPng(filePath),
  psd: photoshopPicture,
  exr: exrPicture,
  sharp: scaledImage,
} satisfies Record<string, (filePath: string) => Promise<Uint8Array | null>>;

export type CoverSource = keyof typeof COVER_SOURCES;

const COVER_WIDTH = 400;
const MIB = 1024 * 1024;
/** What is kept as a cover the way it is. */
const MAX_PICTURE_BYTES = 100 * MIB;
/** What is read into memory to make a cover of it. */
const MAX_FILE_BYTES = 1024 * MIB;
/** A video program that finds nothing to show may still write a few bytes. */
const EMPTY_PICTURE_BYTES = 100;

const THUMB_PATHS_3MF = [
  "Auxiliaries/.thumbnails/thumbnail_middle.png",
  "Auxiliaries/.thumbnails/thumbnail_3mf.png",
  "Auxiliaries/.thumbnails/thumbnail_small.png",
  "Metadata/thumbnail.png",
];

async function packageThumbnail(filePath: string): Promise<Buffer | null> {
  try {
    const archive = await openLargeArchive(filePath);
    const thumbnail = THUMB_PATHS_3MF.map(archive.find).find((entry) => entry !== undefined);
    if (thumbnail) return await thumbnail.read(MAX_PICTURE_BYTES);
  } catch {
    // A damaged package may still hold a picture.
  }
  return findStoredPng(await readWhole(filePath, MAX_FILE_BYTES));
}

/** The first PNG picture that stands in the bytes as it is, from its signature to its last checksum. */
function findStoredPng(bytes: Buffer): Buffer | null {
  const start = bytes.indexOf("89504e47", 0, "hex");
  const end = start < 0 ? -1 : bytes.indexOf("ae426082", start, "hex");
  return end < 0 ? null : bytes.subarray(start, end + 4);
}

async function firstImageInArchive(filePath: string): Promise<Buffer | null> {
  const { entries } = await openLargeArchive(filePath);
  const image = entries.find(
    ({ name, isDirectory }) =>
      !isDirectory && IMAGE_EXTS.includes(extname(name).toLowerCase()) && !isIgnorableImportPath(name),
  );
  return image ? image.read(MAX_PICTURE_BYTES) : null;
}

/** Browsers show some images that can't be scaled here. */
async function fileItself(filePath: string): Promise<Buffer | null> {
  const bytes = await readWhole(filePath, MAX_PICTURE_BYTES);
  return looksLikeImage(bytes) ? bytes : null;
}

const IMAGE_STARTS = [
  /^\x89PNG/,
  /^\xff\xd8\xff/,
  /^GIF8/,
  /^BM/,
  /^RIFF.{4}WEBP/s,
  /^II\*\0/,
  /^MM\0\*/,
  /^.{4}ftyp/s,
];

function looksLikeImage(bytes: Buffer): boolean {
  const start = bytes.toString("latin1", 0, 12);
  return start.length === 12 && IMAGE_STARTS.some((pattern) => pattern.test(start));
}

/** Without a name for its pictures the program writes them to its output. */
function firstPage(filePath: string): Promise<Buffer> {
  return runProgram("pdftoppm", ["-r", "96", "-l", "1", "-png", filePath], { timeoutMs: 8_000, maxBytes: 10 * MIB });
}

async function videoFrame(filePath: string): Promise<Buffer | null> {
  return (await frameAt("2", filePath)) ?? frameAt("0", filePath); // a short video has nothing more to show by then
}

function frameAt(second: string, filePath: string): Promise<Buffer | null> {
  const frame = ["-ss", second, "-i", filePath, "-vframes", "1", "-vf", "scale=320:-1"];
  return drawWithFfmpeg(frame, { timeoutMs: 15_000, maxBytes: 10 * MIB });
}

function waveform(filePath: string): Promise<Buffer | null> {
  const wave = ["-i", filePath, "-filter_complex", "showwavespic=s=320x80:colors=#6366f1", "-frames:v", "1"];
  return drawWithFfmpeg(wave, { timeoutMs: 10_000, maxBytes: 5 * MIB });
}

async function drawWithFfmpeg(args: string[], limits: ProgramLimits): Promise<Buffer | null> {
  const picture = await runProgram("ffmpeg", ["-y", ...args, "-f", "image2", "-vcodec", "png", "pipe:1"], limits);
  return picture.length > EMPTY_PICTURE_BYTES ? picture : null;
}

async function photoshopPicture(filePath: string): Promise<Buffer> {
  const { psdToPngBuffer } = await import("./converters/psd-to-png.ts");
  return scaledImage(await psdToPngBuffer(await readWhole(filePath, MAX_FILE_BYTES)));
}

async function exrPicture(filePath: string): Promise<Buffer> {
  const { exrToPngBuffer } = await import("./converters/exr-to-png.ts");
  return scaledImage(await exrToPngBuffer(await readWhole(filePath, MAX_FILE_BYTES)));
}

async function scaledImage(image: string | Buffer): Promise<Buffer> {
  const { default: sharp } = await import("sharp");
  return sharp(image, { autoOrient: true }).resize({ width: COVER_WIDTH }).webp({ quality: 80 }).toBuffer();
}

async function readWhole(filePath: string, maxBytes: number): Promise<Buffer> {
  const { size } = await stat(filePath);
  if (size > maxBytes) throw new Error("The file is too large for a cover.");
  return readFile(filePath);
}
