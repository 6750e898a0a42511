import { binaryStl, zip } from "./samples.ts";

/** A box from the origin, 10 wide, 20 deep and 30 high, in each of the formats that the page reads by itself. */
export const BOX_SIZE = [10, 20, 30] as const;

type Size = readonly [x: number, y: number, z: number];

const POINTS = cornersOf(BOX_SIZE);
const TRIANGLES = [
  [0, 2, 3],
  [0, 3, 1],
  [4, 5, 7],
  [4, 7, 6],
  [0, 1, 5],
  [0, 5, 4],
  [2, 6, 7],
  [2, 7, 3],
  [0, 4, 6],
  [0, 6, 2],
  [1, 3, 7],
  [1, 7, 5],
];
const POSITIONS = POINTS.flat();
const INDICES = TRIANGLES.flat();

export const MODEL_FILES: Readonly<Record<string, () => string | Buffer>> = {
  stl: () => boxStl(BOX_SIZE),
  ply,
  obj,
  fbx,
  "3ds": threeDs,
  gltf: () => {
    const { buffer, json } = gltf();
    const uri = `data:application/octet-stream;base64,${buffer.toString("base64")}`;
    return JSON.stringify({ ...json, buffers: [{ byteLength: buffer.length, uri }] });
  },
  glb: () => {
    const { buffer, json } = gltf();
    const text = JSON.stringify({ ...json, buffers: [{ byteLength: buffer.length }] });
    const content = [
      ["JSON", Buffer.from(text.padEnd(Math.ceil(text.length / 4) * 4))],
      ["BIN\0", buffer],
    ] as const;
    const chunks = content.flatMap(([type, bytes]) => [uint32(bytes.length), Buffer.from(type), bytes]);
    const length = 12 + chunks.reduce((sum, chunk) => sum + chunk.length, 0);
    return Buffer.concat([Buffer.from("glTF"), uint32(2, length), ...chunks]);
  },
  dae,
  usda,
  usd: usda,
  usdc,
  usdz: () => zip({ "box.usda": usda() }, { stored: true }),
};

/** A box of another size. */
export function boxStl(size: Size): Buffer {
  const points = cornersOf(size);
  return binaryStl(TRIANGLES.map(([a, b, c]) => [points[a!]!, points[b!]!, points[c!]!] as const));
}

function cornersOf(size: Size): Size[] {
  return Array.from(
    { length: 8 },
    (_, corner) => size.map((length, axis) => (corner & (1 << axis) ? length : 0)) as unknown as Size,
  );
}

/** What the server answers for the formats that it turns into meshes. */
export function meshPartsPayload(names: readonly string[] = ["Box"]) {
  const pos = Buffer.from(Float32Array.from(POSITIONS).buffer).toString("base64");
  const idx = Buffer.from(Uint32Array.from(INDICES).buffer).toString("base64");
  return { parts: names.map((name) => ({ name, pos, idx })) };
}

function ply(): string {
  return `ply
format ascii 1.0
element vertex 8
property float x
property float y
property float z
element face 12
property list uchar int vertex_indices
end_header
${POINTS.map((point) => point.join(" ")).join("\n")}
${TRIANGLES.map((corners) => `3 ${corners.join(" ")}`).join("\n")}
`;
}

function obj(): string {
  const faces = TRIANGLES.map((corners) => `f ${corners.map((corner) => corner + 1).join(" ")}`);
  return [...POINTS.map((point) => `v ${point.join(" ")}`), ...faces, ""].join("\n");
}

function fbx(): string {
  // The last corner of each polygon is marked by being negative.
  const corners = TRIANGLES.map(([a, b, c]) => [a, b, ~c!]).join();
  return `; FBX 7.5.0 project file
FBXHeaderExtension:  {
	FBXVersion: 7500
}
Objects:  {
	Geometry: 1, "Geometry::", "Mesh" {
		Vertices: *24 {
			a: ${POSITIONS.join()}
		}
		PolygonVertexIndex: *36 {
			a: ${corners}
		}
	}
	Model: 2, "Model::Box", "Mesh" {
		Version: 232
	}
}
Connections:  {
	C: "OO",2,0
	C: "OO",1,2
}
`;
}

function threeDs(): Buffer {
  const points = Buffer.from(Float32Array.from(POSITIONS).buffer);
  const faces = Buffer.from(Uint16Array.from(TRIANGLES.flatMap((corners) => [...corners, 7])).buffer);
  const mesh = chunk(0x4100, chunk(0x4110, uint16(8), points), chunk(0x4120, uint16(12), faces));
  return chunk(0x4d4d, chunk(0x3d3d, chunk(0x4000, Buffer.from("Box\0"), mesh)));

  function chunk(type: number, ...content: Buffer[]): Buffer {
    const bytes = Buffer.concat(content);
    return Buffer.concat([uint16(type), uint32(bytes.length + 6), bytes]);
  }
}

function gltf() {
  const buffer = Buffer.concat([
    Buffer.from(Float32Array.from(POSITIONS).buffer),
    Buffer.from(Uint32Array.from(INDICES).buffer),
  ]);
  const json = {
    asset: { version: "2.0" },
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0 }, indices: 1, material: 0 }] }],
    // Its picture isn't there: nobody may ask for it.
    materials: [{ pbrMetallicRoughness: { baseColorTexture: { index: 0 } } }],
    textures: [{ source: 0 }],
    images: [{ uri: "missing.png" }],
    accessors: [
      { bufferView: 0, componentType: 5126, count: 8, type: "VEC3", min: [0, 0, 0], max: BOX_SIZE },
      { bufferView: 1, componentType: 5125, count: 36, type: "SCALAR" },
    ],
    bufferViews: [
      { buffer: 0, byteLength: 96 },
      { buffer: 0, byteOffset: 96, byteLength: 144 },
    ],
  };
  return { buffer, json };
}

function dae(): string {
  return `<?xml version="1.0" encoding="utf-8"?>
<COLLADA xmlns="http://www.collada.org/2005/11/COLLADASchema" version="1.4.1">
  <asset><unit name="millimeter" meter="0.001"/><up_axis>Y_UP</up_axis></asset>
  <library_images><image id="skin"><init_from>missing.tga</init_from></image></library_images>
  <library_geometries><geometry id="box" name="Nut &amp; bolt"><mesh>
    <source id="points">
      <float_array id="values" count="24">${POSITIONS.join(" ")}</float_array>
      <technique_common><accessor source="#values" count="8" stride="3"/></technique_common>
    </source>
    <vertices id="vertices"><input semantic="POSITION" source="#points"/></vertices>
    <triangles count="12"><input semantic="VERTEX" source="#vertices" offset="0"/><p>${INDICES.join(" ")}</p></triangles>
  </mesh></geometry></library_geometries>
  <library_visual_scenes><visual_scene id="scene"><node id="node"><instance_geometry url="#box"/></node></visual_scene></library_visual_scenes>
  <scene><instance_visual_scene url="#scene"/></scene>
</COLLADA>`;
}

function usda(): string {
  return `#usda 1.0
(
    metersPerUnit = 0.001
    upAxis = "Y"
)
def Mesh "Box"
{
    int[] faceVertexCounts = [${TRIANGLES.map(() => 3).join(", ")}]
    int[] faceVertexIndices = [${INDICES.join(", ")}]
    point3f[] points = [${POINTS.map((point) => `(${point.join(", ")})`).join(", ")}]
}
`;
}

/** The same in the binary form, in its first version, which packs nothing. */
function usdc(): Buffer {
  const tokens = ["", "Box", "typeName", "Mesh", "default", "faceVertexCounts", "faceVertexIndices", "points"];
  const [TOKEN, INT, VEC3F] = [11, 3, 24];
  const arrays = [
    Buffer.from(Int32Array.of(12, ...TRIANGLES.map(() => 3)).buffer),
    Buffer.from(Int32Array.of(36, ...INDICES).buffer),
    Buffer.concat([uint32(8), Buffer.from(Float32Array.from(POSITIONS).buffer)]),
  ];
  const header = 88;
  const places = arrays.map((_, index) => header + arrays.slice(0, index).reduce((sum, { length }) => sum + length, 0));
  const inlined = (type: number, value: number) => uint32(value, 0x40000000 + type * 0x10000);
  const stored = (type: number, place: number) => uint32(place, 0x80000000 + type * 0x10000);
  const text = Buffer.from(`${tokens.join("\0")}\0`);
  const END = 0xffffffff;
  const sections: [string, Buffer][] = [
    ["TOKENS", Buffer.concat([uint64(tokens.length), uint64(text.length), text])],
    [
      "FIELDS",
      Buffer.concat([
        ...[uint32(2), inlined(TOKEN, 3)],
        ...[uint32(4), stored(INT, places[0]!)],
        ...[uint32(4), stored(INT, places[1]!)],
        ...[uint32(4), stored(VEC3F, places[2]!)],
      ]),
    ],
    ["FIELDSETS", uint32(END, 0, END, 1, END, 2, END, 3, END)],
    // The root, its child, and the three properties of that one: 1 has children, 2 has a neighbour, 4 is a property.
    [
      "PATHS",
      Buffer.concat([
        ...[uint64(5), uint32(0, 0), Buffer.of(1), uint32(1, 1), Buffer.of(1)],
        ...[uint32(2, 5), Buffer.of(2 + 4), uint32(3, 6), Buffer.of(2 + 4), uint32(4, 7), Buffer.of(4)],
      ]),
    ],
    // Path, set of fields, and kind: 7 the root, 6 an object, 1 a property.
    ["SPECS", uint32(0, 0, 7, 1, 1, 6, 2, 3, 1, 3, 5, 1, 4, 7, 1)],
  ];
  const body = Buffer.concat([...arrays, ...sections.map(([, content]) => content)]);
  let start = header + arrays.reduce((sum, { length }) => sum + length, 0);
  const contents = sections.map(([name, content]) => {
    const entry = Buffer.concat([Buffer.from(name.padEnd(16, "\0")), uint64(start), uint64(content.length)]);
    start += content.length;
    return entry;
  });
  const beginning = Buffer.concat([Buffer.from("PXR-USDC"), Buffer.of(0, 3, 0, 0, 0, 0, 0, 0), uint64(start)]);
  return Buffer.concat([
    beginning,
    Buffer.alloc(header - beginning.length),
    body,
    uint64(sections.length),
    ...contents,
  ]);
}

function uint16(value: number): Buffer {
  return Buffer.from(Uint16Array.of(value).buffer);
}

function uint32(...values: number[]): Buffer {
  return Buffer.from(Uint32Array.from(values).buffer);
}

function uint64(value: number): Buffer {
  return uint32(value, 0);
}
