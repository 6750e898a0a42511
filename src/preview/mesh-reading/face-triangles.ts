import { ShapeUtils, Vector2 } from "three";
import { haveCrossingEdges } from "./crossing-edges.ts";

/** How much of a face may be filled beyond its outline: as much as rounding does where corners stand in a line. */
const UNSEEN_SHARE = 1e-6;

/** Around its second corner, a face with four always can be cut when it can't around the first. */
const OTHER_HALVES = [1, 2, 3, 1, 3, 0];

/** Up to here any face is cut in a moment. Edges that cross would make it hours for a larger one. */
const FEW_CORNERS = 500;
const MOST_CORNERS = 20_000;

/** By the number of corners. */
const fans: number[][] = [];

/**
 * Cuts a face into triangles that keep to its outline and leave its holes open: three corners for each, by their numbers.
 * Those of holes are counted on from the outline's. One that would take too long is only filled.
 */
export function trianglesOfFace(
  points: ArrayLike<number>,
  outline: readonly number[],
  holes: readonly (readonly number[])[] = [],
): readonly number[] {
  if (holes.length === 0) {
    if (outline.length < 4 || isFilledByFan(points, outline)) return fanOf(outline.length);
    if (outline.length === 4) return OTHER_HALVES;
  }
  const { x, y } = planeOf(points, outline);
  const [flatOutline, ...flatHoles] = [outline, ...holes].map((corners) =>
    corners.map((point) => new Vector2(points[point * 3 + x], points[point * 3 + y])),
  );
  if (!canBeCut([flatOutline!, ...flatHoles])) return fanOf(outline.length);
  return ShapeUtils.triangulateShape(flatOutline!, flatHoles).flat();
}

function canBeCut(rings: readonly (readonly Vector2[])[]): boolean {
  const cornerCount = rings.reduce((count, ring) => count + ring.length, 0);
  return cornerCount <= FEW_CORNERS || (cornerCount <= MOST_CORNERS && !haveCrossingEdges(rings));
}

/** All triangles around the first corner. */
function fanOf(cornerCount: number): number[] {
  fans[cornerCount] ??= Array.from({ length: Math.max(0, cornerCount - 2) }, (_, i) => [0, i + 1, i + 2]).flat();
  return fans[cornerCount];
}

/** True for nearly every face. One of those triangles that lies outside of the face turns to the other side. */
function isFilledByFan(points: ArrayLike<number>, outline: readonly number[]): boolean {
  const { x, y, area } = planeOf(points, outline);
  let outside = 0;
  for (let corner = 2; corner < outline.length; corner++) {
    outside += Math.max(0, -triangleArea(points, outline, corner, x, y));
  }
  return !(outside > area * UNSEEN_SHARE); // so are faces whose points are missing
}

/** Two of the axes, 0 to 2. Seen in their plane, a face is large and turns to the left. */
interface Plane {
  x: number;
  y: number;
  /** That of the face as it is seen there. */
  area: number;
}

function planeOf(points: ArrayLike<number>, outline: readonly number[]): Plane {
  let [alongX, alongY, alongZ] = [0, 0, 0];
  for (let corner = 2; corner < outline.length; corner++) {
    alongX += triangleArea(points, outline, corner, 1, 2);
    alongY += triangleArea(points, outline, corner, 2, 0);
    alongZ += triangleArea(points, outline, corner, 0, 1);
  }
  const largest = Math.max(Math.abs(alongX), Math.abs(alongY), Math.abs(alongZ));
  if (largest === Math.abs(alongX)) return turnedLeft(1, 2, alongX);
  if (largest === Math.abs(alongY)) return turnedLeft(2, 0, alongY);
  return turnedLeft(0, 1, alongZ);
}

function turnedLeft(x: number, y: number, area: number): Plane {
  return area < 0 ? { x: y, y: x, area: -area } : { x, y, area };
}

/** Of the one between the first corner, this one and that before it; negative when it turns to the right in that plane. */
function triangleArea(points: ArrayLike<number>, outline: readonly number[], corner: number, x: number, y: number) {
  const a = outline[0]! * 3;
  const b = outline[corner - 1]! * 3;
  const c = outline[corner]! * 3;
  const turn =
    (points[b + x]! - points[a + x]!) * (points[c + y]! - points[a + y]!) -
    (points[b + y]! - points[a + y]!) * (points[c + x]! - points[a + x]!);
  return turn / 2;
}
