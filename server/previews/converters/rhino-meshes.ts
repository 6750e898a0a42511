import { createRequire } from "node:module";
import type startRhino from "rhino3dm";
import type { BrepFace, Extrusion, File3dm, File3dmObject, InstanceReference, Mesh } from "rhino3dm";
import type { PackedMeshPart } from "../../formats/mesh-parts.ts";
import { createMeshBudget } from "./mesh-budget.ts";

/** Blocks that are placed in each other deeper than this only go round in a circle. */
const MAX_DEPTH = 50;

type Rhino = Awaited<ReturnType<typeof startRhino>>;
type Geometry = Pick<PackedMeshPart, "positions" | "indices">;

/** The meshes of a Rhino file. Solids and surfaces are shown by those that Rhino has stored for them, if it has. */
export async function tessellate3dm(bytes: Uint8Array): Promise<PackedMeshPart[]> {
  const rhino = await startRhinoReader(); // its memory goes with it, so every file gets its own
  const file: File3dm | null = rhino.File3dm.fromByteArray(bytes);
  if (!file) throw new Error("3DM file could not be read");
  const objects = file.objects();
  const findGeometry = createGeometryFinder(rhino, file);
  const parts: PackedMeshPart[] = [];
  for (let index = 0; index < objects.count; index++) {
    const object = objects.get(index);
    const attributes = object.attributes();
    if (attributes.isInstanceDefinitionObject) continue; // it is shown where its block is placed
    const geometry = join(findGeometry(object));
    if (geometry.indices.length > 0) parts.push({ name: attributes.name || `part_${parts.length + 1}`, ...geometry });
  }
  return parts;
}

/** Loaded for the first file of its kind only. */
function startRhinoReader(): Promise<Rhino> {
  const start: typeof startRhino = createRequire(import.meta.url)("rhino3dm");
  return start();
}

function createGeometryFinder({ ObjectType, MeshType }: Rhino, file: File3dm) {
  const budget = createMeshBudget();
  return findGeometry;

  function findGeometry(object: File3dmObject, depth = 0): Geometry[] {
    const geometry = object.geometry();
    if (geometry.objectType === ObjectType.Mesh) return [read(geometry as Mesh)];
    if (geometry.objectType === ObjectType.Extrusion) return readStored([geometry as Extrusion]);
    if (geometry.objectType === ObjectType.Brep) return readStored(facesOf(geometry as never));
    if (geometry.objectType === ObjectType.InstanceReference) return placeBlock(geometry as InstanceReference, depth);
    return [];
  }

  function readStored(surfaces: readonly (Extrusion | BrepFace)[]): Geometry[] {
    const meshes = surfaces.map((surface): Mesh | null => surface.getMesh(MeshType.Any));
    return meshes.filter((mesh) => mesh !== null).map(read);
  }

  function read(mesh: Mesh): Geometry {
    const { position, index } = mesh.toThreejsBuffers(false) as { position: Float32Array; index: Uint32Array };
    budget.take((position.length + index.length) / 3);
    return { positions: position, indices: index };
  }

  function placeBlock({ parentIdefId, xform }: InstanceReference, depth: number): Geometry[] {
    budget.take(1); // also an empty block takes its time
    const block = file.instanceDefinitions().findId(parentIdefId);
    if (!block || depth === MAX_DEPTH) return [];
    const members = (block.getObjectIds() as string[]).map((id) => file.objects().findId(id));
    const geometry = members.flatMap((member) => (member ? findGeometry(member, depth + 1) : []));
    for (const { positions } of geometry) move(positions, xform.toFloatArray(true));
    return geometry;
  }
}

function facesOf(brep: { faces(): { count: number; get(index: number): BrepFace } }): BrepFace[] {
  const faces = brep.faces();
  return Array.from({ length: faces.count }, (_, index) => faces.get(index));
}

/** The matrix stands row by row. */
function move(positions: Float32Array, matrix: readonly number[]): void {
  for (let at = 0; at < positions.length; at += 3) {
    const [x, y, z] = positions.subarray(at, at + 3) as unknown as [number, number, number];
    for (let axis = 0; axis < 3; axis++) {
      const [a, b, c, d] = matrix.slice(axis * 4, axis * 4 + 4) as [number, number, number, number];
      positions[at + axis] = a * x + b * y + c * z + d;
    }
  }
}

function join(pieces: readonly Geometry[]): Geometry {
  const positions = new Float32Array(pieces.reduce((sum, piece) => sum + piece.positions.length, 0));
  const indices = new Uint32Array(pieces.reduce((sum, piece) => sum + piece.indices.length, 0));
  let positionsEnd = 0;
  let indicesEnd = 0;
  for (const piece of pieces) {
    const firstVertex = positionsEnd / 3;
    indices.set(
      piece.indices.map((vertex) => vertex + firstVertex),
      indicesEnd,
    );
    positions.set(piece.positions, positionsEnd);
    positionsEnd += piece.positions.length;
    indicesEnd += piece.indices.length;
  }
  return { positions, indices };
}
