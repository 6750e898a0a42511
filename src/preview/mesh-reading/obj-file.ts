import { trianglesOfFace } from "./face-triangles.ts";
import type { Surface } from "./packed-mesh.ts";
import { pickRows } from "./rows.ts";

/** The corners of all triangles of an object or group, by the numbers of their points and normals. */
interface Part {
  name: string;
  points: number[];
  normals: number[];
}

/**
 * Reads the faces in an OBJ file. The usual loader fills notches in their outlines, and to it an object with a single
 * loose line is nothing but lines.
 */
export function* readObj(text: string): Generator<Surface> {
  const points: number[] = [];
  const normals: number[] = [];
  let part: Part = { name: "", points: [], normals: [] };
  const parts = [part];
  for (const line of text.replace(/\\\r?\n/g, " ").split("\n")) {
    const [keyword, ...values] = line.trim().split(/\s+/);
    if (keyword === "v") addPoint(points, values);
    else if (keyword === "vn") addPoint(normals, values);
    else if (keyword === "f") addFace(values);
    else if (keyword === "o" || keyword === "g") {
      part = { name: line.trim().slice(1).trim(), points: [], normals: [] };
      parts.push(part);
    }
  }

  const allPoints = Float32Array.from(points);
  const allNormals = Float32Array.from(normals);
  for (const { name, points, normals } of parts) {
    if (points.length === 0) continue;
    const hasNormals = normals.every((row) => row >= 0 && row * 3 < allNormals.length); // some files name what they lack
    yield { name, positions: pickRows(allPoints, points), normals: hasNormals ? pickRows(allNormals, normals) : null };
  }

  function addFace(corners: string[]): void {
    const outline: number[] = [];
    const outlineNormals: number[] = [];
    for (const corner of corners) {
      const [point = "", , normal = ""] = corner.split("/");
      outline.push(rowOf(point, points));
      outlineNormals.push(normal ? rowOf(normal, normals) : -1);
    }
    for (const corner of trianglesOfFace(points, outline)) {
      part.points.push(outline[corner]!);
      part.normals.push(outlineNormals[corner]!);
    }
  }
}

function addPoint(list: number[], values: string[]): void {
  list.push(Number.parseFloat(values[0]!), Number.parseFloat(values[1]!), Number.parseFloat(values[2]!));
}

/** Numbers are counted from 1, and negative ones back from the last row so far. */
function rowOf(number: string, list: number[]): number {
  const row = Number.parseInt(number, 10);
  return row < 0 ? row + list.length / 3 : row - 1;
}
