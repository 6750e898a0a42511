import { type Box3, type Camera, Vector3 } from "three";
import type { Size } from "../mesh-measures.ts";
import type { UpAxis } from "../up-axis.ts";

/** A measured box in the scene; a part's box has its colour, the whole model's has none. */
export interface DimensionBox {
  box: Box3;
  /** In mm. */
  size: Size;
  color: string | null;
}

interface Point {
  x: number;
  y: number;
}

/** Corners by number. */
const EDGES = [
  [0, 1],
  [1, 2],
  [2, 3],
  [3, 0],
  [4, 5],
  [5, 6],
  [6, 7],
  [7, 4],
  [0, 4],
  [1, 5],
  [2, 6],
  [3, 7],
] as const;
/** The three edges that bear the figures. */
const MEASURED_EDGES = [
  { from: 0, to: 1, axis: "x", modelColor: "#ff6b6b" },
  { from: 1, to: 2, axis: "y", modelColor: "#4ecdc4" },
  { from: 2, to: 6, axis: "z", modelColor: "#ffe66d" },
] as const;
const LETTERS: Record<UpAxis, Record<keyof Size, string>> = {
  z: { x: "W", y: "D", z: "H" },
  y: { x: "W", y: "H", z: "D" },
};

const BOX_COLOR = "#8899cc";
const SHORTEST_EDGE_PX = 12;
const OFFSET_PX = 26;
const ARROW_PX = 7;
const ARROW_ANGLE = 0.38;
const LABEL_HEIGHT_PX = 16;
const LABEL_FONT = "bold 11px monospace";

interface DimensionView {
  camera: Camera;
  width: number;
  height: number;
  up: UpAxis;
  /** Also in front of the whole model's figures, and not only of those of its parts. */
  namesAllSides?: boolean;
}

/**
 * Draws each box with its width, depth and height. The canvas covers the scene, `width` by `height` pixels large; it
 * hides while there is nothing to draw, since a canvas that is only emptied may go on showing what it had before.
 */
export function drawDimensions(canvas: HTMLCanvasElement, boxes: readonly DimensionBox[], view: DimensionView): void {
  const outlines = boxes.flatMap((measured) => {
    const corners = projectCorners(measured.box, view);
    return corners ? [{ measured, corners }] : [];
  });
  canvas.hidden = outlines.length === 0;
  const context = canvas.hidden ? null : emptyCanvas(canvas, view);
  if (!context) return;
  const labels: Label[] = [];
  for (const { measured, corners } of outlines) drawBox(context, measured, corners, view, labels);
}

/** Fits the canvas to its panel, at the display's own resolution. */
function emptyCanvas(canvas: HTMLCanvasElement, { width, height }: DimensionView): CanvasRenderingContext2D | null {
  const context = canvas.getContext("2d");
  const ratio = devicePixelRatio;
  if (canvas.width !== Math.round(width * ratio) || canvas.height !== Math.round(height * ratio)) {
    canvas.width = Math.round(width * ratio);
    canvas.height = Math.round(height * ratio);
  }
  context?.setTransform(ratio, 0, 0, ratio, 0, 0);
  context?.clearRect(0, 0, width, height);
  return context;
}

/** Where the corners are seen; null when the camera is so near that one of them lies behind it. */
function projectCorners(box: Box3, { camera, width, height }: DimensionView): Point[] | null {
  const projected = cornersOf(box).map((corner) => corner.project(camera));
  if (projected.some(({ z }) => z > 1)) return null;
  return projected.map(({ x, y }) => ({ x: (x * 0.5 + 0.5) * width, y: (1 - (y * 0.5 + 0.5)) * height }));
}

function drawBox(
  context: CanvasRenderingContext2D,
  { size, color }: DimensionBox,
  corners: readonly Point[],
  { up, namesAllSides }: DimensionView,
  labels: Label[],
): void {
  for (const [from, to] of EDGES) {
    drawLine(context, corners[from]!, corners[to]!, { color: color ?? BOX_COLOR, opacity: 0.38, dash: [5, 4] });
  }
  for (const { from, to, axis, modelColor } of MEASURED_EDGES) {
    const letter = color || namesAllSides ? `${LETTERS[up][axis]} ` : "";
    const text = letter + size[axis].toFixed(1) + (color ? "" : " mm");
    drawMeasure(context, corners[from]!, corners[to]!, { text, color: color ?? modelColor }, labels);
  }
}

/** Those of the lower z first, each four in turn. */
export function cornersOf({ min, max }: Box3): Vector3[] {
  return [min.z, max.z].flatMap((z) => [
    new Vector3(min.x, min.y, z),
    new Vector3(max.x, min.y, z),
    new Vector3(max.x, max.y, z),
    new Vector3(min.x, max.y, z),
  ]);
}

/** A figure in its frame; x and y are those of the middle. */
interface Label extends Point {
  width: number;
  text: string;
  color: string;
}

/** A line beside the edge, with an arrow at each end and the figure in its middle. None may cover an earlier figure. */
function drawMeasure(
  context: CanvasRenderingContext2D,
  a: Point,
  b: Point,
  figure: Pick<Label, "text" | "color">,
  earlier: Label[],
): void {
  const { color } = figure;
  const length = Math.hypot(b.x - a.x, b.y - a.y);
  if (!(length >= SHORTEST_EDGE_PX)) return;
  const aside = { x: (-(b.y - a.y) / length) * OFFSET_PX, y: ((b.x - a.x) / length) * OFFSET_PX };
  const from = { x: a.x + aside.x, y: a.y + aside.y };
  const to = { x: b.x + aside.x, y: b.y + aside.y };
  const label = placeLabel(context, { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 }, figure);
  if (earlier.some((other) => overlaps(label, other))) return;
  earlier.push(label);
  drawLine(context, a, from, { color, opacity: 0.45, dash: [2, 3] });
  drawLine(context, b, to, { color, opacity: 0.45, dash: [2, 3] });
  const solid = { color, opacity: 0.95, width: 1.5 };
  drawLine(context, from, to, solid);
  const direction = Math.atan2(to.y - from.y, to.x - from.x);
  drawArrow(context, to, direction, solid);
  drawArrow(context, from, direction + Math.PI, solid);
  drawLabel(context, label);
}

interface Stroke {
  color: string;
  opacity: number;
  width?: number;
  dash?: number[];
}

function drawLine(context: CanvasRenderingContext2D, from: Point, to: Point, stroke: Stroke): void {
  context.globalAlpha = stroke.opacity;
  context.strokeStyle = stroke.color;
  context.lineWidth = stroke.width ?? 1;
  context.setLineDash(stroke.dash ?? []);
  context.beginPath();
  context.moveTo(from.x, from.y);
  context.lineTo(to.x, to.y);
  context.stroke();
}

function drawArrow(context: CanvasRenderingContext2D, tip: Point, direction: number, stroke: Stroke): void {
  for (const angle of [direction - ARROW_ANGLE, direction + ARROW_ANGLE]) {
    const end = { x: tip.x - Math.cos(angle) * ARROW_PX, y: tip.y - Math.sin(angle) * ARROW_PX };
    drawLine(context, tip, end, stroke);
  }
}

function placeLabel(context: CanvasRenderingContext2D, middle: Point, figure: Pick<Label, "text" | "color">): Label {
  context.font = LABEL_FONT;
  const width = context.measureText(figure.text).width + 8;
  const panelWidth = context.canvas.width / devicePixelRatio;
  const isInside = middle.x > 0 && middle.x < panelWidth;
  // At the panel's edge, a figure would be cut off.
  const x = isInside ? Math.max(width / 2, Math.min(middle.x, panelWidth - width / 2)) : middle.x;
  return { ...figure, x, y: middle.y, width };
}

function overlaps(one: Label, other: Label): boolean {
  return Math.abs(one.x - other.x) < (one.width + other.width) / 2 && Math.abs(one.y - other.y) < LABEL_HEIGHT_PX;
}

function drawLabel(context: CanvasRenderingContext2D, { x, y, width, text, color }: Label): void {
  context.font = LABEL_FONT;
  context.textAlign = "center";
  context.textBaseline = "middle";
  context.globalAlpha = 0.75;
  context.fillStyle = "#0a0c12";
  context.beginPath();
  context.roundRect(x - width / 2, y - LABEL_HEIGHT_PX / 2, width, LABEL_HEIGHT_PX, 3);
  context.fill();
  context.globalAlpha = 1;
  context.fillStyle = color;
  context.fillText(text, x, y);
}
