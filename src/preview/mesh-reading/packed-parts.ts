import { decodeBase64 } from "../../shell/base64.ts";
import type { Surface } from "./packed-mesh.ts";

/** A mesh as the server sends it. */
interface MeshPart {
  name?: string;
  /** 32-bit floats in base64: x, y and z of each vertex. */
  pos: string;
  /** Unsigned 32-bit integers in base64: three vertices for each triangle. */
  idx: string;
}

/** Reads the answer of the routes that turn 3MF, AMF and CAD files into meshes. */
export function* readMeshParts(answer: ArrayBuffer): Generator<Surface> {
  const { parts } = JSON.parse(new TextDecoder().decode(answer)) as { parts?: MeshPart[] };
  for (const { name = "", pos, idx } of parts ?? []) {
    yield { name, positions: new Float32Array(decodeBase64(pos)), indices: new Uint32Array(decodeBase64(idx)) };
  }
}
