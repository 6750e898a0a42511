import { Failure } from "../../../common/failure.ts";
import { openArchive } from "../../files/archive-reader.ts";
import type { PackedMeshPart } from "../../formats/mesh-parts.ts";
import { createTripletList } from "../../formats/triplet-list.ts";
import { getAttr, tagPattern } from "../../formats/xml-scan.ts";
import { tooLarge } from "./mesh-budget.ts";

/** No text can be longer. */
const MAX_DOCUMENT_BYTES = 512 * 1024 * 1024;

/** The meshes of an AMF file, which may be packed. */
export function readAmf(bytes: Buffer): PackedMeshPart[] {
  return parseAmfXml((isZip(bytes) ? unpack(bytes) : bytes).toString());
}

function isZip(bytes: Buffer): boolean {
  return bytes.toString("latin1", 0, 2) === "PK";
}

function unpack(bytes: Buffer): Buffer {
  const document = openArchive(bytes).entries.find(({ name }) => /\.(amf|xml)$/i.test(name));
  if (!document) throw new Failure(422, "No AMF entry found in ZIP");
  return document.read(MAX_DOCUMENT_BYTES);
}

function parseAmfXml(xml: string): PackedMeshPart[] {
  const parts: PackedMeshPart[] = [];
  for (const object of spansOf(xml, "object")) {
    const mesh = firstSpan(object.content, "mesh");
    if (mesh === undefined) continue;
    const positions = readVertices(mesh);
    const indices = readTriangles(mesh);
    if (positions.length === 0 || indices.length === 0) continue;
    const id = getAttr(object.attributes, "id") ?? parts.length + 1;
    parts.push({ name: `part_${id}`, positions, indices });
  }
  return parts;
}

function readVertices(mesh: string): Float32Array {
  const positions = createTripletList(Float32Array, tooLarge);
  for (const { content } of spansOf(firstSpan(mesh, "vertices") ?? "", "vertex")) {
    const point = firstSpan(content, "coordinates") ?? content;
    const [x, y, z] = ["x", "y", "z"].map((axis) => Number.parseFloat(textOf(point, axis)) || 0);
    positions.add(x!, y!, z!);
  }
  return positions.filled();
}

/** Those of all volumes, which share the vertices of their mesh. */
function readTriangles(mesh: string): Uint32Array {
  const indices = createTripletList(Uint32Array, tooLarge);
  for (const volume of spansOf(mesh, "volume")) {
    for (const { content } of spansOf(volume.content, "triangle")) {
      const [a, b, c] = ["v1", "v2", "v3"].map((corner) => Number.parseInt(textOf(content, corner), 10) || 0);
      indices.add(a!, b!, c!);
    }
  }
  return indices.filled();
}

/** The elements of a name, each up to the next closing tag of that name. */
function* spansOf(xml: string, name: string) {
  const opening = tagPattern(name);
  for (let tag = opening.exec(xml); tag; tag = opening.exec(xml)) {
    const end = xml.indexOf(`</${name}>`, opening.lastIndex);
    if (end < 0) return;
    yield { attributes: tag[1]!, content: xml.slice(opening.lastIndex, end) };
    opening.lastIndex = end;
  }
}

function firstSpan(xml: string, name: string): string | undefined {
  return spansOf(xml, name).next().value?.content;
}

/** The text of the first element of a name, which has no attributes. Empty without one. */
function textOf(xml: string, name: string): string {
  const start = xml.indexOf(`<${name}>`) + name.length + 2;
  const end = xml.indexOf(`</${name}>`, start);
  return start < name.length + 2 || end < 0 ? "" : xml.slice(start, end);
}
