import { readFile } from "node:fs/promises";
import { Failure } from "../../../common/failure.ts";
import { openLargeArchive } from "../../files/archive-reader.ts";
import { answerJobs } from "../../files/worker-jobs.ts";
import { encodeMeshPart, type MeshPartsPayload, type PackedMeshPart } from "../../formats/mesh-parts.ts";
import { readAmf } from "./amf-meshes.ts";
import { tessellateIges, tessellateStep } from "./cad-tessellation.ts";
import { dxfToSvg } from "./dxf-to-svg.ts";
import { tessellateFreeCad } from "./freecad-document.ts";
import { hpglToSvg } from "./hpgl-to-svg.ts";
import { withOpenCascade } from "./opencascade.ts";
import { tessellate3dm } from "./rhino-meshes.ts";
import type { ShapeHealth } from "./shape-health.ts";

/** A file, or one that lies in an archive: then `entry` is its name there. */
export interface SourceFile {
  path: string;
  entry?: string;
}

/** More than any real file of these kinds has. */
const MAX_ENTRY_BYTES = 1024 * 1024 * 1024;

/** What a file is turned into so that the page can show it, by the endings of the files. Each answers a whole file. */
const conversions = {
  amf: convert((bytes) => toMeshAnswer({ parts: readAmf(bytes) })),
  step: convert(async (bytes) => toMeshAnswer(await tessellateStep(bytes))),
  iges: convert(async (bytes) => toMeshAnswer(await tessellateIges(bytes))),
  fcstd: convert(async (bytes) => toMeshAnswer(await tessellateFreeCad(bytes))),
  "3dm": convert(async (bytes) => toMeshAnswer({ parts: await tessellate3dm(bytes) })),
  dxf: convert((bytes) => toDrawing(dxfToSvg(bytes), "No supported entities found in DXF")),
  plt: convert((bytes) => toDrawing(hpglToSvg(bytes), "No drawable strokes found in PLT")),
  psd: convert(convertPsd),
  exr: convert(convertExr),
};
export type Conversions = typeof conversions;

/** What can be done before there is a file. */
const preparations = { startOpenCascade: () => withOpenCascade(() => {}) };
export type Preparations = typeof preparations;

answerJobs({ ...conversions, ...preparations });

function convert(read: (bytes: Buffer) => Uint8Array | Promise<Uint8Array>) {
  return async ({ path, entry }: SourceFile) =>
    read(entry === undefined ? await readFile(path) : await unpack(path, entry));
}

async function unpack(archivePath: string, entryName: string): Promise<Buffer> {
  const entry = (await openLargeArchive(archivePath)).find(entryName);
  if (!entry) throw new Failure(404, "Entry not found in ZIP");
  return entry.read(MAX_ENTRY_BYTES);
}

function toMeshAnswer({ parts, health }: { parts: PackedMeshPart[]; health?: ShapeHealth }): Uint8Array {
  if (parts.length === 0) throw new Failure(422, "No parts found");
  const payload: MeshPartsPayload & { health?: ShapeHealth } = { parts: parts.map(encodeMeshPart), health };
  return new TextEncoder().encode(JSON.stringify(payload));
}

function toDrawing(svg: string | null, reasonForNone: string): Uint8Array {
  if (svg === null) throw new Failure(422, reasonForNone);
  return new TextEncoder().encode(svg);
}

/** These two load much that the others can do without. */
async function convertPsd(bytes: Buffer): Promise<Uint8Array> {
  const { isPsb, psdToPngBuffer } = await import("./psd-to-png.ts");
  if (isPsb(bytes)) throw new Failure(422, "PSB is not supported — only regular PSD");
  return psdToPngBuffer(bytes);
}

async function convertExr(bytes: Buffer): Promise<Uint8Array> {
  const { exrToPngBuffer } = await import("./exr-to-png.ts");
  return exrToPngBuffer(bytes);
}
