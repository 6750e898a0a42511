import { mkdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { dirname, extname } from "node:path";
import type { OverlayOptions, Sharp } from "sharp";
import type { UnknownRecord } from "../../common/exact-record.ts";
import { Failure } from "../../common/failure.ts";
import { renameWhenFree } from "../files/held-files.ts";
import { escapeXml } from "../formats/xml-scan.ts";
import { permittedPath } from "./storage-path.ts";
import { positionCoordinates, readWatermarkStyle, type WatermarkStyle } from "./watermark-style.ts";

/** Something to lay over a picture. */
interface Overlay {
  input: Buffer;
  width: number;
  height: number;
}

const FONTS = `"Microsoft YaHei", "PingFang SC", "Noto Sans CJK SC", Arial, sans-serif`;
const WIDE_CHARACTER = /[\u2E80-\u9FFF]/;
const SMALLEST_LOGO = 24;

const nothingToDraw = () => new Failure(400, "A text watermark or logoPath is required.");

/** Loaded only when there is a picture to work on. */
const loadSharp = async () => (await import("sharp")).default;

/** Writes a copy of a picture with a watermark, and answers its path. Source, copy and logo must lie in the folders. */
export async function applyWatermarkToFile({
  source,
  destination,
  payload = {},
  roots = [],
}: {
  source: string;
  destination: string;
  payload?: UnknownRecord;
  roots?: readonly string[];
}): Promise<string> {
  const sourcePath = permittedPath(source, { roots, label: "source" });
  const path = permittedPath(destination, { roots, label: "destination", mustExist: false });
  const logo = payload.logoPath ?? payload.watermark_image_path;
  const logoPath = logo ? permittedPath(logo, { roots, label: "logoPath" }) : null;
  const style = readWatermarkStyle(payload);

  const sharp = await loadSharp();
  const picture = sharp(sourcePath, { autoOrient: true, failOn: "error" });
  const { autoOrient: size } = await picture.metadata();
  const overlays: Overlay[] = [];
  if (logoPath) overlays.push(await logoOverlay(logoPath, size.width, style));
  if (style.text) overlays.push(await textOverlay(style));
  if (overlays.length === 0) throw nothingToDraw();
  picture.composite(
    overlays.map((overlay): OverlayOptions => ({ input: overlay.input, ...positionCoordinates(size, overlay, style) })),
  );
  mkdirSync(dirname(path), { recursive: true });
  await writePicture(picture, path);
  return path;
}

/** The ending under which the copy of a picture is written; it also says how. */
export function outputExtension(path: string): string {
  const extension = extname(path).toLowerCase();
  return [".jpg", ".jpeg", ".png", ".webp"].includes(extension) ? extension : ".jpg";
}

async function writePicture(picture: Sharp, path: string): Promise<void> {
  const extension = outputExtension(path);
  if (extension === ".png") picture.png();
  else if (extension === ".webp") picture.webp({ quality: 95 });
  else picture.flatten({ background: "#fff" }).jpeg({ quality: 95, chromaSubsampling: "4:4:4" });
  // Always the same name: should the program end now, the next attempt takes the file over.
  const temporary = `${path}.plivora.tmp${extension}`;
  try {
    await picture.toFile(temporary);
    await renameWhenFree(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

async function logoOverlay(
  path: string,
  pictureWidth: number,
  { logoScale, opacity }: WatermarkStyle,
): Promise<Overlay> {
  const sharp = await loadSharp();
  const width = Math.max(SMALLEST_LOGO, Math.round((pictureWidth * logoScale) / 100));
  const whole = sharp(path, { autoOrient: true }).resize({ width }).ensureAlpha();
  // In one go the bands would be scaled before the alpha is added.
  const { data, info } = await whole.raw().toBuffer({ resolveWithObject: true });
  const pale = sharp(data, { raw: info }).linear([1, 1, 1, opacity / 255], [0, 0, 0, 0]);
  return { input: await pale.png().toBuffer(), width: info.width, height: info.height };
}

/** The text over its shadow. */
async function textOverlay({ text, fontSize, color, opacity }: WatermarkStyle): Promise<Overlay> {
  const textWidth = Math.max(expectedWidth(text, fontSize), await measureText(text, fontSize));
  const width = Math.max(48, Math.ceil(textWidth + 12));
  const height = Math.ceil(fontSize * 1.5);
  const baseline = Math.ceil(fontSize * 1.08);
  const alpha = opacity / 255;
  const content = escapeXml(text);
  const svg = `
    <svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
      <style>text { font-family: ${FONTS}; font-size: ${fontSize}px }</style>
      <text x="7" y="${baseline}" fill="#000" fill-opacity="${Math.min(0.78, alpha).toFixed(3)}">${content}</text>
      <text x="5" y="${baseline - 2}" fill="${color}" fill-opacity="${alpha.toFixed(3)}">${content}</text>
    </svg>`;
  return { input: Buffer.from(svg.trim()), width, height };
}

function expectedWidth(text: string, fontSize: number): number {
  const widths = Array.from(text, (character) => (WIDE_CHARACTER.test(character) ? fontSize : fontSize * 0.62));
  return widths.reduce((sum, width) => sum + width, 0);
}

/** What stands out of its box isn't drawn, and capitals, Korean letters and signs are often wider than expected. */
async function measureText(text: string, fontSize: number): Promise<number> {
  const sharp = await loadSharp();
  const font = `${FONTS.replaceAll('"', "")} ${fontSize}`;
  const { width } = await sharp({ text: { text: escapeXml(text), font, dpi: 72 } }).metadata();
  return width;
}
