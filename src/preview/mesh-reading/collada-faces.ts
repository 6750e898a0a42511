import type { ColladaGeometry } from "three/addons/loaders/collada/ColladaParser.js";
import { trianglesOfFace } from "./face-triangles.ts";

/**
 * Makes triangles of all faces. The loader would fill notches of those with four corners, and lose larger ones that begin
 * with three corners in a line. A negative number of corners stands for a hole in the face before.
 */
export function cutFaces({ primitives, vertices, sources }: ColladaGeometry): void {
  const points = sources[vertices.POSITION!]?.array ?? [];
  for (const faces of primitives) {
    const { vcount, p = [], stride, inputs } = faces;
    if (!vcount?.some((cornerCount) => cornerCount !== 3)) continue;
    const pointOfCorner = p.filter((_, at) => at % stride === inputs.VERTEX!.offset);
    const cut: number[] = [];
    let first = 0;
    for (let face = 0; face < vcount.length; ) {
      let next = first + vcount[face++]!;
      const outline = pointOfCorner.slice(first, next);
      const holes: number[][] = [];
      for (; vcount[face]! < 0; next -= vcount[face++]!) {
        holes.push(pointOfCorner.slice(next, next - vcount[face]!));
      }
      for (const corner of trianglesOfFace(points, outline, holes)) {
        const at = (first + corner) * stride;
        for (let input = 0; input < stride; input++) cut.push(p[at + input]!);
      }
      first = next;
    }
    faces.p = cut;
    faces.count = cut.length / stride / 3;
    faces.vcount = new Array(faces.count).fill(3);
  }
}
