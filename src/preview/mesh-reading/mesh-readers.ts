import { MeshBasicMaterial } from "three";
import { companionUrl } from "../preview-address.ts";
import { parseCollada } from "./collada-document.ts";
import { cutFaces } from "./collada-faces.ts";
import { hideRecords } from "./fbx-records.ts";
import { readBuffersInside } from "./gltf-buffers.ts";
import { readObj } from "./obj-file.ts";
import type { Surface } from "./packed-mesh.ts";
import { readMeshParts } from "./packed-parts.ts";
import { fetchByPage } from "./page-files.ts";
import { readPly } from "./ply-file.ts";
import { readUnusualStlText } from "./stl-text.ts";
import { type ObjectSettings, surfaceOfGeometry, surfacesOfObject } from "./surfaces.ts";

/** Reads a file's bytes; the address is that of the file, beside which others of its kind may lie. */
type MeshReader = (bytes: ArrayBuffer, address: string) => Promise<Iterable<Surface>>;

/** By extension; `parts` is what the server answers for the formats that it reads itself. */
const MESH_READERS = {
  parts: async (bytes) => readMeshParts(bytes),
  stl: async (bytes) => {
    const { STLLoader } = await import("three/addons/loaders/STLLoader.js");
    return [surfaceOfGeometry(new STLLoader().parse(readUnusualStlText(bytes) ?? bytes))];
  },
  ply: async (bytes) => [readPly(bytes)],
  obj: async (bytes) => readObj(textOf(bytes)),
  "3ds": async (bytes) => {
    const { TDSLoader } = await import("three/addons/loaders/TDSLoader.js");
    return surfacesOfObject(new TDSLoader().parse(bytes, ""));
  },
  fbx: async (bytes) => {
    const { FBXLoader } = await import("three/addons/loaders/FBXLoader.js");
    // Nobody sees these, and the loader fails on some of them.
    for (const name of ["AnimationCurve", "LayerElementColor"]) hideRecords(bytes, name);
    return surfacesOfObject(new FBXLoader().parse(bytes, ""), { keepsNormals: true });
  },
  glb: readGltf,
  gltf: readGltf,
  dae: readCollada,
  usd: readUsd,
  usda: readUsd,
  usdc: readUsd,
  usdz: readUsd,
} satisfies Record<string, MeshReader>;

export type MeshFormat = keyof typeof MESH_READERS;

export function readSurfaces(format: MeshFormat, bytes: ArrayBuffer, address: string): Promise<Iterable<Surface>> {
  return MESH_READERS[format](bytes, address);
}

async function readGltf(bytes: ArrayBuffer, address: string): Promise<Iterable<Surface>> {
  const { GLTFLoader } = await import("three/addons/loaders/GLTFLoader.js");
  const loader = new GLTFLoader();
  loader.register((parser) => {
    readBuffersInside(parser);
    parser.fileLoader.load = (reference, onLoad, _onProgress, onError) => {
      fetchByPage(companionUrl(address, reference)).then(onLoad, onError);
    };
    // Nobody sees the materials, so none is read, and no picture with it.
    return { name: "WITHOUT_MATERIALS", loadMaterial: async () => new MeshBasicMaterial() };
  });
  const { scene } = await loader.parseAsync(bytes, "");
  return surfacesOfObject(scene, { keepsNormals: true });
}

async function readCollada(bytes: ArrayBuffer): Promise<Iterable<Surface>> {
  const [{ ColladaParser }, { ColladaComposer }] = await Promise.all([
    import("three/addons/loaders/collada/ColladaParser.js"),
    import("three/addons/loaders/collada/ColladaComposer.js"),
  ]);
  // The loader asks for a parser that only pages have.
  const DOMParser = class {
    parseFromString = parseCollada;
  };
  Object.assign(globalThis, { DOMParser });
  const content = new ColladaParser().parse(textOf(bytes));
  if (!content) throw new Error("No COLLADA document");
  const { asset, collada, library } = content;
  for (const geometry of Object.values(library.geometries)) cutFaces(geometry);
  const { scene } = new ColladaComposer(library, collada).compose();
  if (asset.upAxis === "Z_UP") scene.rotateX(-Math.PI / 2);
  return surfacesOfObject(scene, { keepsNormals: true });
}

async function readUsd(bytes: ArrayBuffer): Promise<Iterable<Surface>> {
  const { USDLoader } = await import("three/addons/loaders/USDLoader.js");
  // Where a file has none, the loader makes up some that round off every edge.
  const keepsNormals = new TextDecoder("latin1").decode(bytes).includes("normals");
  const settings: ObjectSettings = { keepsNormals, nameless: (index) => `mesh_${index}` };
  const scene = new USDLoader().parse(bytes);
  // The loader turns everything into metres; here the file's own figures count as millimetres, as in other formats.
  scene.scale.setScalar(1);
  return surfacesOfObject(scene, settings);
}

function textOf(bytes: ArrayBuffer): string {
  return new TextDecoder().decode(bytes);
}
