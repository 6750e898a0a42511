import { MeshBasicMaterial, type Object3D } from "three";
import { companionUrl } from "../preview-address.ts";
import { readBuffersInside } from "./gltf-buffers.ts";
import type { Surface } from "./packed-mesh.ts";
import { readMeshParts } from "./packed-parts.ts";
import { fetchByPage } from "./page-files.ts";
import { readPly } from "./ply-file.ts";
import { type ObjectSettings, surfaceOfGeometry, surfacesOfObject } from "./surfaces.ts";
import { parseXml, textElement, type XmlElement } from "./xml-document.ts";

/** Reads a file's bytes; the address is that of the file, beside which others of its kind may lie. */
type MeshReader = (bytes: ArrayBuffer, address: string) => Promise<Iterable<Surface>>;

/** By extension; `parts` is what the server answers for the formats that it reads itself. */
const MESH_READERS = {
  parts: async (bytes) => readMeshParts(bytes),
  stl: async (bytes) => {
    const { STLLoader } = await import("three/addons/loaders/STLLoader.js");
    return [surfaceOfGeometry(new STLLoader().parse(isCapitalStl(bytes) ? textOf(bytes).toLowerCase() : bytes))];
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
    hideAnimations(bytes);
    return surfacesOfObject(new FBXLoader().parse(bytes, ""), { keepsNormals: true });
  },
  glb: readGltf,
  gltf: readGltf,
  dae: async (bytes) => {
    const { ColladaLoader } = await import("three/addons/loaders/ColladaLoader.js");
    // The loader asks for a parser that only pages have. Without pictures it doesn't go and look for them.
    const DOMParser = class {
      parseFromString = (text: string) => listPolygons(parseXml(text, { without: "library_images" }));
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

/** Some programs write the text form in capital letters, which the loader takes for the binary one. */
function isCapitalStl(bytes: ArrayBuffer): boolean {
  return /^\s*SOLID\b[\s\S]*\sFACET\s/.test(textOf(bytes.slice(0, 1000)));
}

/** The loader fails on some of them, and nobody sees them: under a name that it doesn't know it leaves them out. */
function hideAnimations(bytes: ArrayBuffer): void {
  const all = new Uint8Array(bytes);
  const name = new TextEncoder().encode("AnimationCurve");
  for (let at = all.indexOf(name[0]!); at >= 0; at = all.indexOf(name[0]!, at + 1)) {
    if (name.every((byte, index) => all[at + index] === byte)) all[at] = "a".charCodeAt(0);
  }
}

/** Of polygons with an element each, the loader sees the last one only; of a list it sees all. */
function listPolygons(collada: XmlElement): XmlElement {
  for (const polygons of collada.getElementsByTagName("polygons")) {
    const inputs = polygons.getElementsByTagName("input");
    const numbersPerCorner = 1 + Math.max(0, ...inputs.map((input) => Number(input.getAttribute("offset"))));
    const texts = polygons.getElementsByTagName("p").map(({ textContent }) => textContent.trim());
    const counts = texts.map((text) => text.split(/\s+/).length / numbersPerCorner);
    polygons.nodeName = "polylist";
    polygons.setAttribute("count", String(texts.length));
    polygons.childNodes = [...inputs, textElement("vcount", counts.join(" ")), textElement("p", texts.join(" "))];
  }
  return collada;
}

function textOf(bytes: ArrayBuffer): string {
  return new TextDecoder().decode(bytes);
}
