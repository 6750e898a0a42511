import type { ShadedSurface, Surface } from "./packed-mesh.ts";
import { pickRows } from "./rows.ts";

/**
 * Faces that meet at less than this angle are shaded as one curved surface; others keep the edge between them.
 * Wide enough for round bodies of 18 sides, narrow enough for bodies that are meant to have facets.
 */
const SMOOTH_UP_TO_DEGREES = 20.5;
const LEAST_COSINE = Math.cos((SMOOTH_UP_TO_DEGREES * Math.PI) / 180);

/** Joins equal vertices, which saves the graphics card most of its work, and gives each the normal that it needs. */
export function shadeSurface({ positions, indices, normals }: Surface): ShadedSurface {
  const hasNormals = normals?.length === positions.length && areDirections(normals);
  return hasNormals ? joinVertices(positions, normals, indices) : withCrispNormals(positions, indices);
}

/** Some files name normals that they lack, which are no numbers then, or have only zeros for them: all would be one flat shape. */
function areDirections(normals: Float32Array): boolean {
  let sum = 0;
  for (const value of normals) sum += Math.abs(value);
  return sum > 0;
}

function joinVertices(positions: Float32Array, normals: Float32Array, indices: Surface["indices"]): ShadedSurface {
  const { ids, firsts } = joinEqual([positions, normals]);
  return {
    positions: pickRows(positions, firsts),
    normals: pickRows(normals, firsts),
    indices: cornersOf(ids, indices),
  };
}

function withCrispNormals(positions: Float32Array, indices: Surface["indices"]): ShadedSurface {
  const { ids, firsts } = joinEqual([positions]);
  const points = pickRows(positions, firsts);
  const corners = cornersOf(ids, indices);
  const faces = measureFaces(points, corners);
  const { vertexOfCorner, vertexCount } = separateAtEdges(corners, firsts.length, faces.normals);

  const ownPositions = new Float32Array(vertexCount * 3);
  const normals = new Float32Array(vertexCount * 3);
  for (let corner = 0; corner < corners.length; corner++) {
    const point = corners[corner]! * 3;
    const vertex = vertexOfCorner[corner]! * 3;
    const face = corner - (corner % 3);
    // Weighted by the angle, a surface looks the same however it was cut into triangles.
    const weight = faces.angles[corner]!;
    for (let axis = 0; axis < 3; axis++) {
      ownPositions[vertex + axis] = points[point + axis]!;
      normals[vertex + axis]! += faces.normals[face + axis]! * weight;
    }
  }
  normalize(normals);
  return { positions: ownPositions, normals, indices: vertexOfCorner };
}

/** Numbers the rows that are equal in all columns alike; `firsts` is the first row of each number. */
function joinEqual(columns: Float32Array[]): { ids: Uint32Array; firsts: Uint32Array } {
  const rowCount = columns[0]!.length / 3;
  for (const column of columns) for (let i = 0; i < column.length; i++) column[i]! += 0; // -0 becomes 0
  const bits = columns.map((column) => new Uint32Array(column.buffer, column.byteOffset, column.length));
  const mask = 2 ** Math.ceil(Math.log2(rowCount * 1.5 + 1)) - 1;
  const table = new Uint32Array(mask + 1); // a number plus one; 0 is an empty place
  const ids = new Uint32Array(rowCount);
  const firsts = new Uint32Array(rowCount);
  let count = 0;
  for (let row = 0; row < rowCount; row++) {
    let place = hashRow(bits, row * 3) & mask;
    while (table[place] !== 0 && !areEqual(bits, firsts[table[place]! - 1]! * 3, row * 3)) place = (place + 1) & mask;
    if (table[place] === 0) {
      firsts[count] = row;
      table[place] = ++count;
    }
    ids[row] = table[place]! - 1;
  }
  return { ids, firsts: firsts.subarray(0, count) };
}

function hashRow(columns: Uint32Array[], offset: number): number {
  let hash = 0;
  for (const column of columns) {
    hash = Math.imul(hash ^ column[offset]!, 0x9e3779b1);
    hash = Math.imul(hash ^ (hash >>> 15) ^ column[offset + 1]!, 0x85ebca77);
    hash = Math.imul(hash ^ (hash >>> 15) ^ column[offset + 2]!, 0xc2b2ae3d);
  }
  return (hash ^ (hash >>> 16)) >>> 0;
}

function areEqual(columns: Uint32Array[], a: number, b: number): boolean {
  for (const column of columns) {
    if (column[a] !== column[b] || column[a + 1] !== column[b + 1] || column[a + 2] !== column[b + 2]) return false;
  }
  return true;
}

/** Whole triangles only: some files end in the middle of one. */
function cornersOf(ids: Uint32Array, indices: Surface["indices"]): Uint32Array<ArrayBuffer> {
  const length = indices ? indices.length : ids.length;
  const corners = new Uint32Array(length - (length % 3));
  for (let corner = 0; corner < corners.length; corner++) corners[corner] = ids[indices ? indices[corner]! : corner]!;
  return corners;
}

/** The unit normal of each face, and the angle that it has at each of its corners. */
function measureFaces(points: Float32Array, corners: Uint32Array) {
  const normals = new Float32Array(corners.length);
  const angles = new Float32Array(corners.length);
  for (let face = 0; face < corners.length; face += 3) {
    const a = corners[face]! * 3;
    const b = corners[face + 1]! * 3;
    const c = corners[face + 2]! * 3;
    const abX = points[b]! - points[a]!;
    const abY = points[b + 1]! - points[a + 1]!;
    const abZ = points[b + 2]! - points[a + 2]!;
    const acX = points[c]! - points[a]!;
    const acY = points[c + 1]! - points[a + 1]!;
    const acZ = points[c + 2]! - points[a + 2]!;
    const x = abY * acZ - abZ * acY;
    const y = abZ * acX - abX * acZ;
    const z = abX * acY - abY * acX;
    const doubleArea = Math.sqrt(x * x + y * y + z * z);
    if (!(doubleArea > 0)) continue; // a line or a point has no side
    normals[face] = x / doubleArea;
    normals[face + 1] = y / doubleArea;
    normals[face + 2] = z / doubleArea;
    const atA = Math.atan2(doubleArea, abX * acX + abY * acY + abZ * acZ);
    const atB = Math.atan2(doubleArea, abX * (abX - acX) + abY * (abY - acY) + abZ * (abZ - acZ));
    angles[face] = atA;
    angles[face + 1] = atB;
    angles[face + 2] = Math.PI - atA - atB;
  }
  return { normals, angles };
}

/** Gives each point one vertex for each of the surfaces that meet there. */
function separateAtEdges(corners: Uint32Array, pointCount: number, faceNormals: Float32Array) {
  const { starts, list } = groupByPoint(corners, pointCount);
  const vertexOfCorner = new Uint32Array(corners.length);
  const surfaces: number[] = []; // the first face of each surface at this point
  let vertexCount = 0;
  for (let point = 0; point < pointCount; point++) {
    surfaces.length = 0;
    for (let i = starts[point]!; i < starts[point + 1]!; i++) {
      const corner = list[i]!;
      const face = corner - (corner % 3);
      let surface = 0;
      while (surface < surfaces.length && !isSmooth(faceNormals, surfaces[surface]!, face)) surface++;
      if (surface === surfaces.length) surfaces.push(face);
      vertexOfCorner[corner] = vertexCount + surface;
    }
    vertexCount += surfaces.length;
  }
  return { vertexOfCorner, vertexCount };
}

function isSmooth(normals: Float32Array, a: number, b: number): boolean {
  const cosine = normals[a]! * normals[b]! + normals[a + 1]! * normals[b + 1]! + normals[a + 2]! * normals[b + 2]!;
  return cosine >= LEAST_COSINE;
}

/** The corners at each point: those from `starts[point]` up to `starts[point + 1]` in the list. */
function groupByPoint(corners: Uint32Array, pointCount: number) {
  const starts = new Uint32Array(pointCount + 1);
  for (const point of corners) starts[point + 1]!++;
  for (let point = 0; point < pointCount; point++) starts[point + 1]! += starts[point]!;
  const next = starts.slice();
  const list = new Uint32Array(corners.length);
  for (let corner = 0; corner < corners.length; corner++) list[next[corners[corner]!]!++] = corner;
  return { starts, list };
}

function normalize(vectors: Float32Array): void {
  for (let i = 0; i < vectors.length; i += 3) {
    const x = vectors[i]!;
    const y = vectors[i + 1]!;
    const z = vectors[i + 2]!;
    const length = Math.sqrt(x * x + y * y + z * z) || 1;
    vectors[i] = x / length;
    vectors[i + 1] = y / length;
    vectors[i + 2] = z / length;
  }
}
