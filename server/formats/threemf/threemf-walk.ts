import { constants } from "node:buffer";
import type { Archive } from "../../files/archive-reader.ts";
import { MAX_MESH_ELEMENTS } from "../triplet-list.ts";
import {
  type Mesh,
  type Model,
  type ModelObject,
  mulT,
  type Reference,
  readModel,
  type Transform,
  tooLarge,
} from "./threemf-model.ts";

/** A mesh where the package puts it. One mesh can stand in many places. */
export interface PlacedMesh extends Mesh {
  transform?: Transform;
}

interface PackagePart {
  name: string;
  meshes: PlacedMesh[];
}

interface PackageContent {
  /** Those with at least one vertex and one triangle, in the order that viewer and splitting number them by. */
  parts: PackagePart[];
  /** All meshes in the order of the document. */
  meshes: PlacedMesh[];
}

interface ExternalMeshes {
  placed: PlacedMesh[];
  firstName?: string;
}

const MAIN_MODELS = ["3D/3dmodel.model", "3dmodel.model"];
const MAX_MODEL_BYTES = 1024 * 1024 * 1024;
const MAX_REFERENCES = 1_000_000;
const MAX_DEPTH = 1000;
/** Of objects in other members than the main one. */
const MAX_EXTERNAL_DEPTH = 4;
const MAX_EXACT_DEPTH = 8;

interface WalkOptions {
  /** Also what only an unused assembly refers to, and every mesh of a member when the object asked for is empty. */
  asWhole?: boolean;
  /** A component of another member is the object that it names and nothing else, however empty, and may lie deeper. */
  withExactComponents?: boolean;
}

const noMainModel = () => new Error("No 3dmodel.model found");
const endlessComponents = () => new Error("3MF components refer to each other without end");

/** The name of the member that says what is built; a package without one has no geometry. */
export function findMainModel(archive: Archive): string | undefined {
  // Packages don't tell names apart by their letter case, and some programs write "3DModel.model".
  const isMain = (name: string) => MAIN_MODELS.some((main) => main.toLowerCase() === name.toLowerCase());
  return MAIN_MODELS.find((name) => archive.find(name)) ?? archive.entries.find(({ name }) => isMain(name))?.name;
}

/** Finds the meshes of a 3MF package and where they stand. */
export function walkPackage(
  archive: Archive,
  { asWhole = false, withExactComponents = false }: WalkOptions = {},
): PackageContent {
  const loadModel = createModelLoader(archive);
  const parts: PackagePart[] = [];
  const meshes: PlacedMesh[] = [];
  let triangles = 0;
  let vertices = 0;
  let references = 0;

  const main = loadMainModel();
  if (main.buildItems.length > 0) main.buildItems.forEach(placeItem);
  else Object.values(main.byId).forEach(placeUnbuiltObject);
  return { parts, meshes };

  function loadMainModel(): Model {
    const model = loadModel(findMainModel(archive) ?? "");
    if (!model) throw noMainModel();
    return model;
  }

  function placeItem(item: Reference): void {
    if (item.path) {
      const external = placeExternal(item, item.path);
      addPart(external.firstName || memberTitle(item.path).replace(/\.[a-z\d]+_\d+$/i, ""), external.placed);
    } else {
      const object = findObject(main, item.objectId);
      if (object) placeObject(object, item.transform, null);
    }
  }

  function placeUnbuiltObject(object: ModelObject): void {
    if (!object.hasMesh && !asWhole) return;
    const target: PlacedMesh[] = [];
    placeObject(object, undefined, target);
    addPart(undefined, target);
  }

  /** Without a target, each mesh and each component becomes a part of its own. */
  function placeObject(object: ModelObject, transform: Transform | undefined, target: PlacedMesh[] | null, depth = 0) {
    if (depth > MAX_DEPTH) throw endlessComponents();
    if (object.hasMesh) {
      const mesh = placeMesh(object, transform);
      if (target) target.push(mesh);
      else addPart(object.name, [mesh]);
      return;
    }
    for (const component of object.readComponents()) {
      countReference();
      const { path, objectId } = component;
      const innerTransform = mulT(transform, component.transform);
      if (path) {
        const reference = { objectId, transform: innerTransform };
        const placed = withExactComponents ? placeExactly(reference, path) : placeExternal(reference, path).placed;
        addPart(memberTitle(path), placed);
        continue;
      }
      const referenced = findObject(main, objectId);
      if (!referenced) continue;
      const merged = target ?? [];
      placeObject(referenced, innerTransform, merged, depth + 1);
      if (!target) addPart(undefined, merged);
    }
  }

  /** The object that is asked for, or every mesh of that member when it has no such object. */
  function placeExternal({ objectId, transform }: Reference, path: string): ExternalMeshes {
    const model = loadMember(path);
    if (!model) return { placed: [] };
    const object = findObject(model, objectId);
    const found = object ? collectExternal(model, object, transform) : [];
    if (object && (!asWhole || found.some(({ tris }) => tris.length > 0))) {
      return { placed: found, firstName: object.name };
    }
    const { withMesh } = model;
    return { placed: withMesh.map((each) => placeMesh(each, transform)), firstName: withMesh[0]?.name };
  }

  function placeExactly({ objectId, transform }: Reference, path: string): PlacedMesh[] {
    const model = loadMember(path);
    return model ? collectExternal(model, findObject(model, objectId), transform, MAX_EXACT_DEPTH) : [];
  }

  function loadMember(path: string): Model | null {
    return loadModel(path.replace(/^\//, ""));
  }

  function collectExternal(
    model: Model,
    object: ModelObject | undefined,
    transform: Transform | undefined,
    levelsBelow = MAX_EXTERNAL_DEPTH,
  ): PlacedMesh[] {
    countReference();
    if (!object || levelsBelow < 0) return [];
    if (object.hasMesh) return [placeMesh(object, transform)];
    return object
      .readComponents()
      .filter(({ path }) => !path)
      .flatMap(({ objectId, transform: own }) =>
        collectExternal(model, findObject(model, objectId), mulT(transform, own), levelsBelow - 1),
      );
  }

  function placeMesh(object: ModelObject, transform: Transform | undefined): PlacedMesh {
    const placed = { ...object.readMesh(), transform };
    vertices += placed.verts.length / 3;
    triangles += placed.tris.length / 3;
    if (Math.max(vertices, triangles) > MAX_MESH_ELEMENTS) throw tooLarge();
    countReference();
    meshes.push(placed);
    return placed;
  }

  /** A few components that each name the next one several times add up to billions. */
  function countReference(): void {
    if (++references > MAX_REFERENCES) throw endlessComponents();
  }

  function addPart(name: string | undefined, placed: PlacedMesh[]): void {
    const hasContent = placed.some(({ verts }) => verts.length > 0) && placed.some(({ tris }) => tris.length > 0);
    if (hasContent) parts.push({ name: name || `part_${parts.length + 1}`, meshes: placed });
  }
}

/** Reads each member once; null when the package has none of that name. */
function createModelLoader(archive: Archive): (name: string) => Model | null {
  const models = new Map<string, Model | null>();
  let bytesLeft = MAX_MODEL_BYTES;
  return function loadModel(name) {
    const known = models.get(name);
    if (known !== undefined) return known;
    const entry = archive.find(name);
    const bytes = entry?.read(Math.min(bytesLeft, constants.MAX_STRING_LENGTH));
    bytesLeft -= bytes?.length ?? 0;
    const model = bytes ? readModel(bytes) : null;
    models.set(name, model);
    return model;
  };
}

function findObject(model: Model, id: string | undefined): ModelObject | undefined {
  return id === undefined ? undefined : model.byId[id];
}

function memberTitle(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1).replace(/\.model$/i, "");
}
