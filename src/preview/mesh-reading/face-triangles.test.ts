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

const turn = (corner: number, count: number) => (2 * Math.PI * corner) / count;
/** Of thousands of corners. */
const largeFaces: [name: string, place: (corner: number, count: number) => number[], isOpen: boolean][] = [
  ["a star drawn in one line", (corner, count) => pointAt(turn(corner * 2001, count), 1), false],
  ["a ring that a cut joins to its hole", placeOnRing, true],
];
for (const [name, place, isOpen] of largeFaces) {
  test(`${name} is ${isOpen ? "cut as smaller ones are" : "filled at once, since nobody could wait for it"}`, () => {
    const corners = Array.from({ length: 4002 }, (_, corner) => place(corner, 4002));
    const triangles = trianglesOfFace(corners.flat(), [...corners.keys()]);
    const centres = [];
    for (let at = 0; at < triangles.length; at += 3) {
      const [a, b, c] = triangles.slice(at, at + 3).map((corner) => corners[corner]!);
      centres.push(Math.hypot(a![0]! + b![0]! + c![0]!, a![1]! + b![1]! + c![1]!) / 3);
    }
    expect(centres.length).toBe(4000);
    expect(Math.min(...centres) > 1).toBe(isOpen);
  });
}

/** Once around at a distance of 2, and back at 1. */
function placeOnRing(corner: number, count: number): number[] {
  const half = count / 2;
  return corner < half ? pointAt(turn(corner, half - 1), 2) : pointAt(turn(count - 1 - corner, half - 1), 1);
}

function pointAt(angle: number, distance: number): number[] {
  return [Math.cos(angle) * distance, Math.sin(angle) * distance, 0];
}

function readRing(text: string): number[][] {
  return text.split(" ").map((corner) => corner.split(",").map(Number));
}

/** What is seen of a triangle by looking against an axis; negative from behind. */
function areaAlong(axis: number, a: number[], b: number[], c: number[]): number {
  const [x, y] = [(axis + 1) % 3, (axis + 2) % 3];
  return ((b[x]! - a[x]!) * (c[y]! - a[y]!) - (b[y]! - a[y]!) * (c[x]! - a[x]!)) / 2;
}
