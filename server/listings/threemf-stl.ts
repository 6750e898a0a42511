import { type Archive, openArchive } from "../files/archive-reader.ts";
import { STL_HEADER_BYTES, TRIANGLE_BYTES } from "../formats/stl-reader.ts";
import { writeBinaryStl } from "../formats/stl-writer.ts";
import { readWholeMesh } from "../formats/threemf/threemf-parse.ts";
import { findMainModel } from "../formats/threemf/threemf-walk.ts";
import { MAX_MESH_ELEMENTS } from "../formats/triplet-list.ts";

const MAX_STL_BYTES = STL_HEADER_BYTES + TRIANGLE_BYTES * MAX_MESH_ELEMENTS;

/**
 * All that a 3MF package builds, as the bytes of an STL file: the one that it holds beside its models, when there is one.
 * Null when it builds nothing or can't be read; why it can't stands on the console, behind the given words.
 */
export function extractStl(source: string | Archive, failure: string): Uint8Array | null {
  try {
    const archive = typeof source === "string" ? openArchive(source) : source;
    const stored = archive.entries.find(({ name }) => name.toLowerCase().endsWith(".stl"));
    if (stored) return stored.read(MAX_STL_BYTES);
    if (!findMainModel(archive)) return null;
    const mesh = readWholeMesh(archive, { withExactComponents: true });
    return mesh.tris.length > 0 ? writeBinaryStl(mesh) : null;
  } catch (error) {
    console.warn(failure, (error as Error).message);
    return null;
  }
}
