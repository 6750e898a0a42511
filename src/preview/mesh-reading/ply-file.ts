import { trianglesOfFace } from "./face-triangles.ts";
import type { Surface } from "./packed-mesh.ts";

type NumberName = "Int8" | "Uint8" | "Int16" | "Uint16" | "Int32" | "Uint32" | "Float32" | "Float64";

interface PlyElement {
  name: string;
  count: number;
  properties: PlyProperty[];
}

interface PlyProperty {
  name: string;
  type: NumberName;
  /** Only lists have one: the type of the number before them, which says how long they are. */
  countType?: NumberName;
}

/** Answers the file's next number; in a text the type doesn't matter. */
type NextNumber = (type: NumberName) => number;

const NUMBER_BYTES: Readonly<Record<NumberName, number>> = {
  Int8: 1,
  Uint8: 1,
  Int16: 2,
  Uint16: 2,
  Int32: 4,
  Uint32: 4,
  Float32: 4,
  Float64: 8,
};

/** Each has an old and a new name in files. */
const NUMBER_NAMES: Readonly<Record<string, NumberName>> = {
  char: "Int8",
  int8: "Int8",
  uchar: "Uint8",
  uint8: "Uint8",
  short: "Int16",
  int16: "Int16",
  ushort: "Uint16",
  uint16: "Uint16",
  int: "Int32",
  int32: "Int32",
  uint: "Uint32",
  uint32: "Uint32",
  float: "Float32",
  float32: "Float32",
  double: "Float64",
  float64: "Float64",
};

const endsTooEarly = () => new Error("The PLY file ends too early");

/** Reads the shape in a PLY file. The usual loader leaves out all faces with more than four corners. */
export function readPly(bytes: ArrayBuffer): Surface {
  const { format, elements, bodyStart } = readHeader(new Uint8Array(bytes));
  const body = bytes.slice(bodyStart);
  const next = format === "ascii" ? numbersOfText(body) : numbersOfBytes(body, format === "binary_little_endian");
  let positions = new Float32Array();
  const indices: number[] = [];
  for (const element of elements) {
    if (element.properties.length === 0) continue; // its rows hold nothing, however many there are
    // Each number takes a byte at the least. Room for rows that aren't there could be more than the computer has.
    if (element.count * element.properties.length > body.byteLength) throw endsTooEarly();
    if (element.name === "vertex") positions = readPoints(element, next);
    else readFaces(element, next, positions, indices);
  }
  return { name: "", positions, indices };
}

function readHeader(bytes: Uint8Array) {
  const elements: PlyElement[] = [];
  let format = "";
  let lineStart = 0;
  while (true) {
    const lineEnd = bytes.indexOf(0x0a, lineStart);
    if (lineEnd < 0) throw new Error("No PLY header");
    const line = new TextDecoder("latin1").decode(bytes.subarray(lineStart, lineEnd));
    const [keyword, ...words] = line.trim().split(/\s+/);
    lineStart = lineEnd + 1;
    if (keyword === "end_header") return { format, elements, bodyStart: lineStart };
    if (keyword === "format") format = words[0]!;
    if (keyword === "element") elements.push({ name: words[0]!, count: Number(words[1]), properties: [] });
    if (keyword === "property") elements.at(-1)?.properties.push(readProperty(words));
  }
}

function readProperty(words: string[]): PlyProperty {
  const name = words.at(-1)!;
  const type = numberNamed(words.at(-2));
  return words[0] === "list" ? { name, type, countType: numberNamed(words[1]) } : { name, type };
}

function numberNamed(name = ""): NumberName {
  const type = NUMBER_NAMES[name];
  if (!type) throw new Error(`Unknown PLY type: ${name}`);
  return type;
}

function readPoints({ count, properties }: PlyElement, next: NextNumber): Float32Array<ArrayBuffer> {
  const positions = new Float32Array(count * 3);
  const axes = properties.map(({ name }) => ["x", "y", "z"].indexOf(name.replace(/^p(os)?/, "")));
  for (let vertex = 0; vertex < count; vertex++) {
    for (const [index, property] of properties.entries()) {
      const axis = axes[index]!;
      if (property.countType) skipList(property, next);
      else if (axis < 0) next(property.type);
      else positions[vertex * 3 + axis] = next(property.type);
    }
  }
  return positions;
}

/** Cuts each face into triangles. Other elements are only passed over. */
function readFaces(element: PlyElement, next: NextNumber, positions: Float32Array, indices: number[]): void {
  for (let row = 0; row < element.count; row++) {
    for (const property of element.properties) {
      if (!property.countType) next(property.type);
      else if (element.name !== "face" || !/^vertex_ind(ex|ices)$/.test(property.name)) skipList(property, next);
      else {
        const outline: number[] = [];
        for (let left = next(property.countType); left > 0; left--) outline.push(next(property.type));
        for (const corner of trianglesOfFace(positions, outline)) indices.push(outline[corner]!);
      }
    }
  }
}

function skipList({ type, countType }: PlyProperty, next: NextNumber): void {
  for (let left = next(countType!); left > 0; left--) next(type);
}

function numbersOfBytes(body: ArrayBuffer, isLittleEndian: boolean): NextNumber {
  const view = new DataView(body);
  let offset = 0;
  return (type) => {
    const value = view[`get${type}`](offset, isLittleEndian);
    offset += NUMBER_BYTES[type];
    return value;
  };
}

function numbersOfText(body: ArrayBuffer): NextNumber {
  const text = new TextDecoder("latin1").decode(body);
  let position = 0;
  return () => {
    while (text.charCodeAt(position) <= 32) position++;
    const start = position;
    while (text.charCodeAt(position) > 32) position++;
    if (position === start) throw endsTooEarly();
    return Number(text.slice(start, position));
  };
}
