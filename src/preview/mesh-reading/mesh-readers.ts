import { MeshBasicMaterial, type Object3D } from "three";
import { companionUrl } from "../preview-address.ts";
import { parseCollada } from "./collada-document.ts";
import { hideRecords } from "./fbx-records.ts";
import { readBuffersInside } from "./gltf-buffers.ts";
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
  obj: async (bytes) => {
    const { OBJLoader } = await import("three/addons/loaders/OBJLoader.js");
    // To the loader, an object with a single loose line or point is nothing but lines or points.
    const text = textOf(bytes).replace(/^([ \t]*)[lp](?=[ \t])/gm, "$1#");
    return surfacesOfObject(new OBJLoader().parse(text), { keepsNormals: /^\s*vn\s/m.test(text) });
  },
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
  dae: async (bytes) => {
    const { ColladaLoader } = await import("three/addons/loaders/ColladaLoader.js");
    // The loader asks for a parser that only pages have.
    const DOMParser = class {
      parseFromString = parseCollada;
    };
    Object.assign(globalThis, { DOMParser });
    const collada = new ColladaLoader().parse(textOf(bytes), "");
    if (!collada) throw new Error("No COLLADA document");
    return surfacesOfObject(inOwnUnits(collada.scene), { keepsNormals: true });
  },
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

async function readUsd(bytes: ArrayBuffer): Promise<Iterable<Surface>> {
  const { USDLoader } = await import("three/addons/loaders/USDLoader.js");
  // Where a file has none, the loader makes up some that round off every edge.
  const keepsNormals = new TextDecoder("latin1").decode(bytes).includes("normals");
  const settings: ObjectSettings = { keepsNormals, nameless: (index) => `mesh_${index}` };
  return surfacesOfObject(inOwnUnits(new USDLoader().parse(bytes)), settings);
}

/** These loaders turn everything into metres; here the file's own figures count as millimetres, as in other formats. */
function inOwnUnits(scene: Object3D): Object3D {
  scene.scale.setScalar(1);
  return scene;
}

function textOf(bytes: ArrayBuffer): string {
  return new TextDecoder().decode(bytes);
}
