import { type BinaryStl, readPositions } from "./stl-reader.ts";

/** Edges that don't lie between exactly two triangles, as all edges of a closed mesh do. */
interface LooseEdges {
  /** Of one triangle. */
  open: number;
  /** Of more than two. */
  nonManifold: number;
}

const EMPTY = -1;

/**
 * Corners that agree to four decimals are the same point. Edges are counted as sorted numbers, since a map of millions of
 * them takes several times as long.
 */
export function countLooseEdges(stl: BinaryStl): LooseEdges {
  const points = numberPoints(readPositions(stl));
  const edges = new Float64Array(points.length);
  for (let at = 0; at < points.length; at++) {
    const one = points[at]!;
    const other = points[at % 3 === 2 ? at - 2 : at + 1]!;
    edges[at] = Math.min(one, other) * points.length + Math.max(one, other);
  }
  return countRuns(edges.sort());
}

function countRuns(sorted: Float64Array): LooseEdges {
  const loose = { open: 0, nonManifold: 0 };
  for (let start = 0, end = 0; start < sorted.length; start = end) {
    while (sorted[end] === sorted[start]) end++;
    if (end - start === 1) loose.open++;
    if (end - start > 2) loose.nonManifold++;
  }
  return loose;
}

/** A number for each corner of each triangle, which corners at the same point share. */
function numberPoints(positions: Float32Array): Uint32Array {
  const corners = positions.length / 3;
  const numbers = new Uint32Array(corners);

  // A hash table of the first corner at each point. It is never more than two thirds full.
  const bits = Math.ceil(Math.log2(corners * 1.5 + 1));
  const firstCorners = new Int32Array(2 ** bits).fill(EMPTY);
  const lastSlot = firstCorners.length - 1;
  // Nobody can make a file whose points all meet in one place of a table that is laid out anew each time.
  const [forX, forY, forZ] = [randomOdd(), randomOdd(), randomOdd()];
  for (let corner = 0; corner < corners; corner++) {
    const x = rounded(corner * 3);
    const y = rounded(corner * 3 + 1);
    const z = rounded(corner * 3 + 2);
    let slot = scatter(Math.imul(x, forX) + Math.imul(y, forY) + Math.imul(z, forZ)) & lastSlot;
    while (firstCorners[slot] !== EMPTY && !isAt(firstCorners[slot]! * 3, x, y, z)) slot = (slot + 1) & lastSlot;
    if (firstCorners[slot] === EMPTY) firstCorners[slot] = corner;
    numbers[corner] = firstCorners[slot]!;
  }
  return numbers;

  function isAt(place: number, x: number, y: number, z: number): boolean {
    return rounded(place) === x && rounded(place + 1) === y && rounded(place + 2) === z;
  }

  /** Halves are rounded away from zero; -0 and what is no number are 0. */
  function rounded(place: number): number {
    const value = positions[place]!;
    return Math.sign(value) * Math.round(Math.abs(value) * 10_000) || 0;
  }
}

function randomOdd(): number {
  return Math.floor(Math.random() * 2 ** 32) | 1;
}

/** Spreads numbers that are near each other over all 32 bits. */
function scatter(number: number): number {
  const once = Math.imul(number ^ (number >>> 16), 0x85ebca6b);
  const twice = Math.imul(once ^ (once >>> 13), 0xc2b2ae35);
  return twice ^ (twice >>> 16);
}
