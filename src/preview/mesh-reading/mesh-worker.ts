import type { MeshFormat } from "./mesh-readers.ts";
import { readSurfaces } from "./mesh-readers.ts";
import { packMeshes } from "./pack-mesh.ts";
import type { MeshFile } from "./packed-mesh.ts";

export interface ReadingTask {
  bytes: ArrayBuffer;
  /** Where they come from. */
  address: string;
  format: MeshFormat;
}

export type ReadingOutcome = { file: MeshFile } | { error: string };

// The loaders also make pictures, which they take for page elements. Nobody will see them, so these stay empty.
const blankPicture = () => ({ addEventListener() {}, removeEventListener() {} });
Object.assign(globalThis, { window: globalThis, document: { createElementNS: blankPicture } });
URL.createObjectURL = () => "";

addEventListener("message", async ({ data }: MessageEvent<ReadingTask>) => {
  const outcome = await read(data);
  postMessage(outcome, { transfer: "file" in outcome ? buffersOf(outcome.file) : [] });
});

async function read({ bytes, address, format }: ReadingTask): Promise<ReadingOutcome> {
  try {
    return { file: packMeshes(await readSurfaces(format, bytes, address)) };
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) };
  }
}

function buffersOf({ meshes }: MeshFile): ArrayBuffer[] {
  const surfaces = meshes.flatMap((mesh) => [mesh, ...mesh.coarser]);
  return surfaces.flatMap(({ positions, normals, indices }) => [positions.buffer, normals.buffer, indices.buffer]);
}
