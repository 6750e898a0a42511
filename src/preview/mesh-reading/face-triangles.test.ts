import { expect, test } from "vitest";
import { trianglesOfFace } from "./face-triangles.ts";

/** Corners as x and y, their turn always to the left. */
const faces = {
  "a quad with a notch": { outline: "0,0 3,1 0,2 1,1", area: 2 },
  "an L": { outline: "0,0 4,0 4,1 1,1 1,4 0,4", area: 7 },
  "a wall with corners in a line": { outline: "0,0 1,0 2,0 4,0 4,2 0,2", area: 8 },
  "a wall with a window": { outline: "0,0 4,0 4,4 0,4", hole: "1,1 1,2 2,2 2,1", area: 15 },
  "a window that a cut joins to the outline": { outline: "0,0 4,0 4,4 0,4 0,0 1,1 1,2 2,2 2,1 1,1", area: 15 },
};

/** Ways to stand in space, each with the axis that the face looks along. */
const places: [axis: number, place: (x: number, y: number) => number[]][] = [
  [0, (x, y) => [7, x, y]],
  [1, (x, y) => [y, 7, x]],
  [2, (x, y) => [x, y, 7]],
  [2, (x, y) => [x, y, x + y]],
];

for (const [name, { area, ...rings }] of Object.entries(faces)) {
  test(`${name} is filled, and nothing around it, whatever corner comes first`, () => {
    const outline = readRing(rings.outline);
    const hole = "hole" in rings ? readRing(rings.hole) : [];
    for (const [axis, place] of places) {
      for (const first of outline.keys()) {
        const corners = [...outline.slice(first), ...outline.slice(0, first), ...hole];
        const points = corners.map(([x, y]) => place(x!, y!));
        const rows = [...corners.keys()];
        const holes = hole.length > 0 ? [rows.slice(outline.length)] : [];
        const triangles = trianglesOfFace(points.flat(), rows.slice(0, outline.length), holes);
        const areas = [];
        for (let at = 0; at < triangles.length; at += 3) {
          const [a, b, c] = triangles.slice(at, at + 3).map((corner) => points[corner]!);
          areas.push(areaAlong(axis, a!, b!, c!));
        }
        expect(Math.min(...areas)).toBeGreaterThanOrEqual(0); // else it is seen from behind
        expect(areas.reduce((sum, part) => sum + part)).toBeCloseTo(area);
      }
    }
  });
}

function readRing(text: string): number[][] {
  return text.split(" ").map((corner) => corner.split(",").map(Number));
}

/** What is seen of a triangle by looking against an axis; negative from behind. */
function areaAlong(axis: number, a: number[], b: number[], c: number[]): number {
  const [x, y] = [(axis + 1) % 3, (axis + 2) % 3];
  return ((b[x]! - a[x]!) * (c[y]! - a[y]!) - (b[y]! - a[y]!) * (c[x]! - a[x]!)) / 2;
}
