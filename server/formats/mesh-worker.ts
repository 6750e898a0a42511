import { answerJobs } from "../files/worker-jobs.ts";
import { parseSTLFile } from "./stl-geometry.ts";
import { writeBinaryStl } from "./stl-writer.ts";
import type { Mesh } from "./threemf/threemf-model.ts";
import { openPackage, type PackagePlace } from "./threemf/threemf-package.ts";
import { parseThreeMfParts, readWholeMesh } from "./threemf/threemf-parse.ts";
import { findMainModel } from "./threemf/threemf-walk.ts";

const jobs = { parseSTLFile, convertPackage, splitPackage };
export type MeshJobs = typeof jobs;

answerJobs(jobs);

/** All that is in a 3MF package as one STL file, or why there is none. */
async function convertPackage(place: PackagePlace): Promise<Uint8Array | "no_model" | "no_mesh"> {
  const zip = await openPackage(place);
  if (!findMainModel(zip)) return "no_model";
  const mesh = readWholeMesh(zip);
  return mesh.tris.length > 0 ? writeBinaryStl(mesh) : "no_mesh";
}

/** The parts of a 3MF file as STL files: all of them, or the one of that index if there is one. */
async function splitPackage(path: string, partIndex?: unknown) {
  const parts = parseThreeMfParts(await openPackage({ path }));
  const chosen = parts.filter((_, index) => partIndex === undefined || partIndex === index);
  return { count: parts.length, files: chosen.map((part) => ({ name: part.name, stl: writeBinaryStl(centre(part)) })) };
}

/** Moves the middle of a mesh to the origin. */
function centre({ verts, tris }: Mesh): Mesh {
  const min = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  const max = [Number.NEGATIVE_INFINITY, Number.NEGATIVE_INFINITY, Number.NEGATIVE_INFINITY];
  verts.forEach((value, place) => {
    const axis = place % 3;
    if (value < min[axis]!) min[axis] = value;
    if (value > max[axis]!) max[axis] = value;
  });
  const middle = min.map((lowest, axis) => (lowest + max[axis]!) / 2);
  return { verts: verts.map((value, place) => value - middle[place % 3]!), tris };
}
