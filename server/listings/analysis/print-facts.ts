import { readFileSync } from "node:fs";
import { openArchive } from "../../files/archive-reader.ts";
import { extractStl } from "../threemf-stl.ts";
import { type MeshGeometry, parseStlGeometry } from "./mesh-geometry.ts";
import { parseSliceInfo, type SliceMetadata } from "./slice-info.ts";

/** What a model file tells about printing it. */
interface PrintFacts {
  geometry: MeshGeometry | null;
  sliced: SliceMetadata | null;
}

/** Reads a 3MF file, or any other as an STL file. Takes long: call it in a thread. */
export function readPrintFacts(path: string): PrintFacts {
  if (!/\.3mf$/i.test(path)) return { geometry: parseStlGeometry(readFileSync(path)), sliced: null };
  const archive = openArchive(path);
  const stl = extractStl(archive, "[model-analyzer] 3MF几何提取失败:");
  return { geometry: stl && parseStlGeometry(stl), sliced: parseSliceInfo(archive) };
}
