/** A piece of a drawing, in the units and with the upward y axis of its file. */
export interface Box {
  minX: number;
  minY: number;
  maxX: number;
  maxY: number;
}

/** Elements that are drawn alike. */
interface StrokeGroup {
  attributes: string;
  elements: readonly string[];
}

const PADDING_RATIO = 0.05;
const STROKE_RATIO = 0.002;

export function boxAround(points: Iterable<readonly [x: number, y: number]>): Box {
  const box = emptyBox();
  for (const [x, y] of points) extendBox(box, { minX: x, minY: y, maxX: x, maxY: y });
  return box;
}

export function emptyBox(): Box {
  const { POSITIVE_INFINITY: none, NEGATIVE_INFINITY: nothing } = Number;
  return { minX: none, minY: none, maxX: nothing, maxY: nothing };
}

export function extendBox(box: Box, other: Box): void {
  box.minX = Math.min(box.minX, other.minX);
  box.minY = Math.min(box.minY, other.minY);
  box.maxX = Math.max(box.maxX, other.maxX);
  box.maxY = Math.max(box.maxY, other.maxY);
}

/** Lines are this wide in a drawing of that size, so that they look the same in every one. */
export function usualStrokeWidth(box: Box): number {
  return longestSide(box) * STROKE_RATIO;
}

/** An SVG document that shows the whole box with a margin. It is turned over once, since SVG's y axis points down. */
export function svgDrawing(box: Box, attributes: string, groups: readonly StrokeGroup[]): string {
  const [width, height] = sidesOf(box);
  const padding = longestSide(box) * PADDING_RATIO;
  const viewBox = [box.minX - padding, -(box.maxY + padding), width + 2 * padding, height + 2 * padding];
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${viewBox.join(" ")}">`,
    `<g transform="scale(1,-1)" fill="none"${attributes}>`,
    ...groups.map((group) => [`<g ${group.attributes}>`, ...group.elements, "</g>"].join("\n")),
    "</g>",
    "</svg>",
  ].join("\n");
}

function longestSide(box: Box): number {
  return Math.max(...sidesOf(box));
}

/** A drawing without any width or height still needs room. */
function sidesOf({ minX, minY, maxX, maxY }: Box): [width: number, height: number] {
  return [maxX - minX || 1, maxY - minY || 1];
}
