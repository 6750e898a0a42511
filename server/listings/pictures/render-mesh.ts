import { openBinaryStl, readPositions, STL_HEADER_BYTES } from "../../formats/stl-reader.ts";
import { moveToOrigin } from "../../previews/mesh-place.ts";
import type { Vector } from "../../previews/vectors.ts";

/** A mesh around the origin, as it is drawn. */
export interface RenderMesh {
  positions: Float32Array;
  normals: Float32Array;
  size: Vector;
}

/** Null when the bytes are no binary STL file with something to see in it. */
export function parseStl(bytes: Uint8Array): RenderMesh | null {
  if (bytes.length < STL_HEADER_BYTES) return null;
  const stl = openBinaryStl(bytes);
  const mesh = bytes.length < stl.expectedBytes ? null : readMesh();
  if (!mesh) console.warn("[ProductRender] parseStl 返回 null, STL长度:", bytes.length);
  return mesh;

  function readMesh(): RenderMesh | null {
    const positions = readPositions(stl);
    const size = moveToOrigin(positions);
    const largestExtent = Math.max(...size);
    // A mesh without triangles has no size, one whose corners all lie in one point neither, and others have no end.
    if (!(largestExtent > 0 && largestExtent < Number.POSITIVE_INFINITY)) return null;
    console.log(
      `[ProductRender] mesh: ${stl.triangles} 三角面, 尺寸: ${size.map((length) => length.toFixed(1)).join(" x ")}`,
    );
    return { positions, normals: readNormals(), size };
  }

  function readNormals(): Float32Array {
    const normals = new Float32Array(stl.triangles * 3);
    for (let index = 0; index < stl.triangles; index++) stl.readNormal(index, normals, index * 3);
    return normals;
  }
}
