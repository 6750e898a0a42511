import type { Archive } from "../../files/archive-reader.ts";
import type { PackedMeshPart } from "../mesh-parts.ts";
import { applyT, type Mesh } from "./threemf-model.ts";
import { type PlacedMesh, walkPackage } from "./threemf-walk.ts";

/** With the file's own precision, and indices as they stand there, also those that name no vertex. */
interface PlainPart extends Mesh {
  name: string;
}

/**
 * The parts of a 3MF package. The viewer numbers them in this order, and the user names one of them by its number when
 * it is to be split off.
 */
export function parseThreeMfParts(zip: Archive, options: { packed: true }): PackedMeshPart[];
export function parseThreeMfParts(zip: Archive, options?: { packed?: false }): PlainPart[];
export function parseThreeMfParts(zip: Archive, { packed = false } = {}): (PackedMeshPart | PlainPart)[] {
  const { parts } = walkPackage(zip);
  if (parts.length === 0) throw new Error("No parts found in 3MF file");
  return parts.map(({ name, meshes }) => ({ name, ...(packed ? joinPacked(meshes) : joinPlain(meshes)) }));
}

/** Everything in a 3MF package as one mesh. */
export function readWholeMesh(zip: Archive, { withExactComponents = false } = {}): Mesh {
  return joinPlain(walkPackage(zip, { asWhole: true, withExactComponents }).meshes);
}

function joinPlain(meshes: readonly PlacedMesh[]): Mesh {
  const { vertexNumbers, triangleNumbers } = measure(meshes);
  const joined = { verts: new Float64Array(vertexNumbers), tris: new Float64Array(triangleNumbers) };
  join(meshes, joined.verts, joined.tris);
  return joined;
}

function joinPacked(meshes: readonly PlacedMesh[]): Omit<PackedMeshPart, "name"> {
  const { vertexNumbers, triangleNumbers } = measure(meshes);
  const joined = { positions: new Float32Array(vertexNumbers), indices: new Uint32Array(triangleNumbers) };
  join(meshes, joined.positions, joined.indices);
  return joined;
}

function measure(meshes: readonly PlacedMesh[]) {
  return {
    vertexNumbers: meshes.reduce((sum, { verts }) => sum + verts.length, 0),
    triangleNumbers: meshes.reduce((sum, { tris }) => sum + tris.length, 0),
  };
}

function join(
  meshes: readonly PlacedMesh[],
  positions: Float32Array | Float64Array,
  indices: Uint32Array | Float64Array,
): void {
  let vertexNumbers = 0;
  let triangleNumbers = 0;
  for (const { verts, tris, transform } of meshes) {
    const firstVertex = vertexNumbers / 3;
    for (const vertex of tris) indices[triangleNumbers++] = vertex + firstVertex;
    if (transform) {
      for (let at = 0; at < verts.length; at += 3) {
        positions.set(applyT(transform, verts[at]!, verts[at + 1]!, verts[at + 2]!), vertexNumbers + at);
      }
    } else {
      positions.set(verts, vertexNumbers);
    }
    vertexNumbers += verts.length;
  }
}
