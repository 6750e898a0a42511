import type { Properties } from "../recognition.ts";

const MAX_IMAGE_DIMENSION = 100_000;
const MAX_IMAGE_PIXELS = 100_000_000;
const MAX_DPI = 10_000;

/** What a parser says of a whole image file: its facts, or why it refuses it. */
export type ImageVerdict = AcceptedImage | RefusedImage;

interface AcceptedImage {
  isAccepted: true;
  format: ImageFormat;
  method: string;
  parser: string;
  warnings: readonly string[];
  properties: Properties;
}

interface RefusedImage {
  isAccepted: false;
  format: ImageFormat;
  method: string;
  reason: string;
}

export type ImageFormat = "PNG" | "JPEG" | "BMP" | "SVG";

export function refused(format: ImageFormat, method: string, reason: string): RefusedImage {
  return { isAccepted: false, format, method, reason };
}

/** A size that a program may safely make room for. */
export function hasSoundDimensions(width: number, height: number): boolean {
  const isSound = (length: number) => Number.isInteger(length) && length > 0 && length <= MAX_IMAGE_DIMENSION;
  return isSound(width) && isSound(height) && width * height <= MAX_IMAGE_PIXELS;
}

/** A density in dots per inch, or null for one that no image really has. */
export function safeDpi(dpi: number): number | null {
  return dpi > 0 && dpi <= MAX_DPI ? Math.round(dpi * 1000) / 1000 : null;
}

export function dpiFromMetres(pixelsPerMetre: number): number | null {
  return safeDpi(pixelsPerMetre * 0.0254);
}

export type Density = { x: number | null; y: number | null };
