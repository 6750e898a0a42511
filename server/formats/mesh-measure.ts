/** Adds up the size, the volume and the flawed triangles of a mesh, one triangle at a time. */
export function createMeshMeasure({ degenerateBelow }: { degenerateBelow: number }) {
  const min = new Float64Array(3).fill(Number.POSITIVE_INFINITY);
  const max = new Float64Array(3).fill(Number.NEGATIVE_INFINITY);
  let sixfoldVolume = 0;
  let degenerateTriangles = 0;
  return { add, result };

  /** `corners` holds nine numbers: x y z of each corner. */
  function add(corners: Float64Array): void {
    for (let place = 0; place < 9; place++) {
      const value = corners[place]!;
      const axis = place % 3;
      if (value < min[axis]!) min[axis] = value;
      if (value > max[axis]!) max[axis] = value;
    }
    const [ax, ay, az, bx, by, bz, cx, cy, cz] = corners as unknown as Corners;
    // Six times the signed volume between the triangle and the origin: over a closed mesh what lies outside cancels out.
    sixfoldVolume += ax * (by * cz - bz * cy) + ay * (bz * cx - bx * cz) + az * (bx * cy - by * cx);
    if (squaredCross(bx - ax, by - ay, bz - az, cx - ax, cy - ay, cz - az) < degenerateBelow) degenerateTriangles++;
  }

  /** The volume is in cubic centimetres when the corners are in millimetres. */
  function result() {
    return { min: toPoint(min), max: toPoint(max), volumeCm3: Math.abs(sixfoldVolume) / 6 / 1000, degenerateTriangles };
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
