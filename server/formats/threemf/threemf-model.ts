import { createTripletList } from "../triplet-list.ts";
import { getAttr, tagPattern, unescapeXml } from "../xml-scan.ts";

/** What one model member of a 3MF package holds. Meshes are read when they are first asked for, and once. */
export interface Model {
  /** In the order of the document. */
  withMesh: ModelObject[];
  /**
   * The last object of each id. A record lists its keys as we want the objects listed: whole numbers first, in
   * ascending order, then the others as they came.
   */
  byId: Record<string, ModelObject>;
  buildItems: Reference[];
}

export interface ModelObject {
  id?: string;
  name?: string;
  hasMesh: boolean;
  readMesh(): Mesh;
  readComponents(): Reference[];
}

/** Names an object and puts it in a place. With a path, the object is another member's. */
export interface Reference {
  path?: string;
  objectId?: string;
  transform?: Transform;
}

/** Three numbers for each vertex, and three vertices, counted from 0, for each triangle; nothing is checked. */
export interface Mesh {
  verts: Float64Array;
  tris: Float64Array;
}

/** The columns of a 3 x 3 matrix, then the way to move. */
export type Transform = readonly number[];

const MAX_OBJECTS = 100_000;

export const tooLarge = () => new Error("3MF file is too large");

export function readModel(bytes: Buffer): Model {
  // One byte a character keeps a large model small; only names can hold others, and they are decoded by themselves.
  const text = withoutPrefix(bytes.toString("latin1"));
  const objects = readObjects(text);
  const byId: Model["byId"] = Object.create(null);
  for (const object of objects) if (object.id) byId[object.id] = object;
  const withMesh = objects.filter(({ hasMesh }) => hasMesh);
  return { withMesh, byId, buildItems: readReferences(text, "item") };
}

/** Some writers put one in front of every name: "ns0:model". That of an extension stays, and tells its names apart. */
function withoutPrefix(text: string): string {
  const [, prefix] = /<(?:([\w.-]+):)?model(?![\w:.-])/.exec(text) ?? [];
  return prefix ? text.replaceAll(`<${prefix}:`, "<").replaceAll(`</${prefix}:`, "</") : text;
}

/** The transform that applies `child` first and then `parent`. */
export function mulT(parent: Transform | undefined, child: Transform | undefined): Transform | undefined {
  if (!parent || !child) return parent ?? child;
  const columns = [0, 3, 6].flatMap((at) => turn(parent, child[at]!, child[at + 1]!, child[at + 2]!));
  return [...columns, ...applyT(parent, child[9]!, child[10]!, child[11]!)];
}

export function applyT(transform: Transform, x: number, y: number, z: number): [number, number, number] {
  const [turnedX, turnedY, turnedZ] = turn(transform, x, y, z);
  return [turnedX + transform[9]!, turnedY + transform[10]!, turnedZ + transform[11]!];
}

function turn(t: Transform, x: number, y: number, z: number): [number, number, number] {
  return [t[0]! * x + t[3]! * y + t[6]! * z, t[1]! * x + t[4]! * y + t[7]! * z, t[2]! * x + t[5]! * y + t[8]! * z];
}

function readObjects(text: string): ModelObject[] {
  const objects: ModelObject[] = [];
  const startTag = tagPattern("object");
  for (let tag = startTag.exec(text); tag; tag = startTag.exec(text)) {
    const attributes = tag[1]!;
    if (attributes.endsWith("/")) continue;
    const end = text.indexOf("</object", startTag.lastIndex);
    if (end < 0) break;
    if (objects.length === MAX_OBJECTS) throw tooLarge();
    objects.push(readObject(attributes, text.slice(startTag.lastIndex, end)));
    startTag.lastIndex = end;
  }
  return objects;
}

function readObject(attributes: string, body: string): ModelObject {
  const meshTag = tagPattern("mesh").exec(body);
  let mesh: Mesh | undefined;
  let components: Reference[] | undefined;
  return {
    id: readText(attributes, "id"),
    name: readText(attributes, "name"),
    hasMesh: meshTag !== null,
    readMesh: () => (mesh ??= readMesh(meshTag ? textFrom(body, meshTag) : "")),
    readComponents: () => (components ??= readReferences(body, "component")),
  };
}

function textFrom(body: string, meshTag: RegExpExecArray): string {
  const start = meshTag.index + meshTag[0].length;
  const end = body.indexOf("</mesh", start);
  return body.slice(start, end < 0 ? undefined : end);
}

function readReferences(text: string, element: "item" | "component"): Reference[] {
  const references: Reference[] = [];
  for (const [, attributes] of text.matchAll(tagPattern(element))) {
    if (references.length === MAX_OBJECTS) throw tooLarge();
    references.push({
      path: readText(attributes!, "path"),
      objectId: readText(attributes!, "objectid"),
      transform: parseTransform(getAttr(attributes!, "transform")),
    });
  }
  return references;
}

function readText(attributes: string, name: string): string | undefined {
  const value = getAttr(attributes, name);
  return value && unescapeXml(Buffer.from(value, "latin1").toString("utf8"));
}

function parseTransform(text = ""): Transform | undefined {
  const numbers = text.trim().split(/\s+/).map(Number);
  return numbers.length === 12 ? numbers : undefined;
}

function readMesh(text: string): Mesh {
  return {
    verts: readTriplets(text, "vertex", ["x", "y", "z"], Number.parseFloat),
    tris: readTriplets(text, "triangle", ["v1", "v2", "v3"], (value) => Number.parseInt(value, 10)),
  };
}

/** Three attributes of every such tag. What is missing counts as 0, what isn't a number as NaN. */
function readTriplets(
  text: string,
  element: string,
  names: readonly [string, string, string],
  parse: (value: string) => number,
): Float64Array {
  const triplets = createTripletList(Float64Array, tooLarge);
  // Nearly every file has the three in front and in this order: then one match finds all of them.
  const inOrder = names.map((name) => String.raw`\s+${name}="([^"<>]*)"`).join("");
  const tag = new RegExp(String.raw`<${element}(?:${inOrder})?(?![\w:.-])([^<>]*)>`, "g");
  for (let match = tag.exec(text); match; match = tag.exec(text)) {
    const [, first, second, third, attributes] = match;
    if (first === undefined) {
      const [one, two, three] = names.map((name) => parse(getAttr(attributes!, name) || "0"));
      triplets.add(one!, two!, three!);
    } else {
      triplets.add(parse(first || "0"), parse(second || "0"), parse(third || "0"));
    }
  }
  return triplets.filled();
}
