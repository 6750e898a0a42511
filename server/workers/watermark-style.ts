import type { UnknownRecord } from "../../common/exact-record.ts";

export const WATERMARK_POSITIONS = ["top-left", "top-right", "bottom-left", "bottom-right", "center"] as const;

type Position = (typeof WATERMARK_POSITIONS)[number];

/** How a watermark looks. */
export interface WatermarkStyle {
  /** Empty when only the logo is wanted. */
  text: string;
  position: Position;
  /** From 0 to 255. */
  opacity: number;
  fontSize: number;
  color: string;
  /** The distance from the edges, in pixels. */
  margin: number;
  /** The width of the logo, in per cent of the picture's. */
  logoScale: number;
}

interface Size {
  width: number;
  height: number;
}

const USUAL_COLOR = "#FFFFFF";
const COLOR = /^#[0-9a-f]{6}$/i;

/** Each value has a newer name and an older one. What can't be used gives way to the usual value. */
export function readWatermarkStyle(payload: UnknownRecord): WatermarkStyle {
  const position = payload.position ?? payload.watermark_position;
  const color = String(payload.color ?? payload.watermark_color);
  const fontSize = payload.fontSize ?? payload.watermark_size;
  const logoScale = payload.logoScale ?? payload.watermark_image_scale;
  return {
    text: String(payload.text ?? payload.watermark_text ?? "")
      .replace(/\s+/g, " ")
      .trim(),
    position: WATERMARK_POSITIONS.find((known) => known === position) ?? "bottom-right",
    opacity: readOpacity(payload.opacity ?? payload.watermark_opacity ?? 0.5),
    fontSize: Math.round(numberWithin(fontSize, { min: 8, max: 240, usual: 36 })),
    color: COLOR.test(color) ? color : USUAL_COLOR,
    margin: Math.round(numberWithin(payload.margin, { min: 0, max: 400, usual: 20 })),
    logoScale: numberWithin(logoScale, { min: 3, max: 80, usual: 18 }),
  };
}

/** Where the top left corner of something lies that is put onto a picture. */
export function positionCoordinates(picture: Size, item: Size, { position, margin }: WatermarkStyle) {
  const spare = { x: picture.width - item.width, y: picture.height - item.height };
  if (position === "center") return { left: atLeast0(Math.round(spare.x / 2)), top: atLeast0(Math.round(spare.y / 2)) };
  return {
    left: position.endsWith("left") ? margin : atLeast0(spare.x - margin),
    top: position.startsWith("top") ? margin : atLeast0(spare.y - margin),
  };
}

/** Up to 1 it is a fraction. */
function readOpacity(value: unknown): number {
  const number = Number(value);
  if (!Number.isFinite(number)) return 128;
  return Math.round(Math.min(Math.max(number <= 1 ? number * 255 : number, 0), 255));
}

function numberWithin(value: unknown, { min, max, usual }: { min: number; max: number; usual: number }): number {
  const number = Number(value);
  return Number.isFinite(number) ? Math.min(Math.max(number, min), max) : usual;
}

function atLeast0(number: number): number {
  return Math.max(0, number);
}
