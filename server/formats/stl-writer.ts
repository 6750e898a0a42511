import { STL_HEADER_BYTES, TRIANGLE_BYTES } from "./stl-reader.ts";
import type { Mesh } from "./threemf/threemf-model.ts";

/** A binary STL file. A corner that names no vertex of the mesh lies at the origin. */
export function writeBinaryStl({ verts, tris }: Mesh): Uint8Array<ArrayBuffer> {
  const triangles = tris.length / 3;
  const file = new Uint8Array(STL_HEADER_BYTES + TRIANGLE_BYTES * triangles);
  const view = new DataView(file.buffer);
  view.setUint32(80, triangles, true);
  const facet = new Float64Array(12);
  for (let triangle = 0; triangle < triangles; triangle++) {
    for (let corner = 0; corner < 3; corner++) {
      const vertex = tris[triangle * 3 + corner]! * 3;
      for (let axis = 0; axis < 3; axis++) facet[3 + corner * 3 + axis] = verts[vertex + axis] ?? 0;
    }
    setNormal(facet);
    const offset = STL_HEADER_BYTES + TRIANGLE_BYTES * triangle;
    for (let place = 0; place < 12; place++) view.setFloat32(offset + place * 4, facet[place]!, true);
  }
  return file;
}

/** A facet is its normal and its three corners. A triangle without an area keeps a normal of zero. */
function setNormal(facet: Float64Array): void {
  const [, , , ax, ay, az, bx, by, bz, cx, cy, cz] = facet as unknown as Facet;
  const [ux, uy, uz] = [bx - ax, by - ay, bz - az];
  const [wx, wy, wz] = [cx - ax, cy - ay, cz - az];
  const normal = [uy * wz - uz * wy, uz * wx - ux * wz, ux * wy - uy * wx] as const;
  const length = Math.hypot(...normal) || 1;
  for (let axis = 0; axis < 3; axis++) facet[axis] = normal[axis]! / length;
}

type Point = [x: number, y: number, z: number];
type Facet = readonly [...normal: Point, ...a: Point, ...b: Point, ...c: Point];
