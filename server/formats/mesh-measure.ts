import type { BinaryStl } from "./stl-reader.ts";

/**
 * The size, the volume, the surface and the number of flawed triangles of a mesh. The volume is in cubic centimetres when
 * the corners are in millimetres; the surface is in the square of their unit.
 */
export function measureMesh(
  { triangles, readCorners }: Pick<BinaryStl, "triangles" | "readCorners">,
  { degenerateBelow }: { degenerateBelow: number },
) {
  const min = new Float64Array(3).fill(Number.POSITIVE_INFINITY);
  const max = new Float64Array(3).fill(Number.NEGATIVE_INFINITY);
  let sixfoldVolume = 0;
  let twofoldSurface = 0;
  let degenerateTriangles = 0;
  const corners = new Float64Array(9);
  for (let index = 0; index < triangles; index++) {
    readCorners(index, corners);
    add();
  }
  return {
    min: toPoint(min),
    max: toPoint(max),
    volumeCm3: Math.abs(sixfoldVolume) / 6 / 1000,
    surface: twofoldSurface / 2,
    degenerateTriangles,
  };

  function add(): void {
    for (let place = 0; place < 9; place++) {
      const value = corners[place]!;
      const axis = place % 3;
      if (value < min[axis]!) min[axis] = value;
      if (value > max[axis]!) max[axis] = value;
    }
    const [ax, ay, az, bx, by, bz, cx, cy, cz] = corners as unknown as Corners;
    // Six times the signed volume between the triangle and the origin: over a closed mesh what lies outside cancels out.
    sixfoldVolume += ax * (by * cz - bz * cy) + ay * (bz * cx - bx * cz) + az * (bx * cy - by * cx);
    const squared = squaredCross(bx - ax, by - ay, bz - az, cx - ax, cy - ay, cz - az);
    twofoldSurface += Math.sqrt(squared);
    if (squared < degenerateBelow) degenerateTriangles++;
  }
}

type Corners = readonly [number, number, number, number, number, number, number, number, number];

/** The squared length of u × v: four times the squared area of the triangle between them. */
function squaredCross(ux: number, uy: number, uz: number, vx: number, vy: number, vz: number): number {
  const x = uy * vz - uz * vy;
  const y = uz * vx - ux * vz;
  const z = ux * vy - uy * vx;
  return x * x + y * y + z * z;
}

function toPoint(values: Float64Array): { x: number; y: number; z: number } {
  return { x: values[0]!, y: values[1]!, z: values[2]! };
}
