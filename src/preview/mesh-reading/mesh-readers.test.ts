import { expect, test } from "vitest";
import { BOX_SIZE, MODEL_FILES } from "../../../testing/model-files.ts";
import { type MeshFormat, readSurfaces } from "./mesh-readers.ts";
import { packMeshes } from "./pack-mesh.ts";

const RECTANGLE = "0,0 0,0 0,0 4,5 0,0 0,0 4,5 2,5 0,0 0,0 2,5 0,0";
const colladaWith = (polygons: string, nodes: string, points = RECTANGLE) => `<?xml version="1.0"?>
<COLLADA version="1.4.1"><asset/><library_geometries><geometry id="1,5"><mesh>
  <source id="s"><float_array id="a" count="12">${points}</float_array>
    <technique_common><accessor source="#a" count="4" stride="3"/></technique_common></source>
  <vertices id="v"><input semantic="POSITION" source="#s"/></vertices>
  ${polygons}</mesh></geometry></library_geometries>
<library_visual_scenes><visual_scene id="w">${nodes}</visual_scene></library_visual_scenes>
<scene><instance_visual_scene url="#w"/></scene></COLLADA>`;
const corners = '<input semantic="VERTEX" source="#v" offset="0"/><input semantic="NORMAL" source="#s" offset="1"/>';
const body = '<instance_geometry url="#1,5"/>';

const facet = `FACET NORMAL 0.0E+00 0.0E+00 1.0E+00
    OUTER LOOP
      VERTEX 0.0E+00 0.0E+00 0.0E+00
      VERTEX 4.5E+00 0.0E+00 0.0E+00
      VERTEX 4.5E+00 2.5E+00 0.0E+00
    ENDLOOP
  ENDFACET`;

const binaryStl = Buffer.alloc(84 + 50 + 2); // with two more bytes than it should have
binaryStl.write("SOLID part, FACET NORMAL up");
binaryStl.writeUInt32LE(1, 80);
for (const [at, value] of [0, 0, 0, 4.5, 0, 0, 4.5, 2.5, 0].entries()) binaryStl.writeFloatLE(value, 96 + at * 4);

const animatedFbx = String(MODEL_FILES.fbx!())
  .replace("Model::Box", "Model::AnimationCurve")
  .replace(
    "Objects:  {",
    `Objects:  {
	AnimationCurveNode: 3, "AnimCurveNode::DiffuseColor", "" {
	}
	AnimationCurve: 4, "AnimCurve::", "" {
		KeyTime: *1 {
			a: 0
		}
		KeyValueFloat: *1 {
			a: 1
		}
	}`,
  )
  .replace("Connections:  {", 'Connections:  {\n\tC: "OP",4,3, "d|X"');

interface File {
  format: MeshFormat;
  content: string | Buffer;
  /** How many triangles each has, by its name. */
  parts: Record<string, number>;
  /** The largest coordinate. */
  reach?: number;
}

const files: Record<string, File> = {
  "an OBJ object with loose edges and points": {
    format: "obj",
    content: "o part\nv 0 0 0\nv 4.5 0 0\nv 4.5 2.5 0\nv 0 2.5 0\nl 1 2 \\\n 3\nf 1 2 3 4\n p 1\no other\nf 1 2 3\n",
    parts: { part: 2, other: 1 },
  },
  "an STL text in capital letters": {
    format: "stl",
    content: `\r\n     SOLID part\r\n  ${facet}\r\n  ${facet}\r\nENDSOLID part\r\n`,
    parts: { "": 2 },
  },
  "an STL text that is in capital letters but for its frame": {
    format: "stl",
    content: `solid a facet of it\n  ${facet}\nendsolid\n`,
    parts: { "": 1 },
  },
  "a binary STL that begins like a text": { format: "stl", content: binaryStl, parts: { "": 1 } },
  "an FBX text in which a colour is animated": {
    format: "fbx",
    content: animatedFbx,
    parts: { AnimationCurve: 12 },
    reach: Math.max(...BOX_SIZE),
  },
  "COLLADA polygons with an element each": {
    format: "dae",
    content: colladaWith(
      `<polygons count="2">${corners}<p>0 0 1 0 2 0 3 0</p>\n<p>0 0 1 0 2 0</p></polygons><polygons>${corners}</polygons>`,
      `<node id="n" name="1,5">${body}</node>`,
    ),
    parts: { "1,5": 3 },
  },
  "COLLADA nodes without ids": {
    format: "dae",
    content: colladaWith(
      `<triangles count="1">${corners}<p>0 0 1 0 2 0</p></triangles>`,
      `<node name="all"><node name="one">${body}</node><node name="two">${body}</node></node>`,
    ),
    parts: { one: 1, two: 1 },
  },
};

for (const [name, { format, content, parts, reach = 4.5 }] of Object.entries(files)) {
  test(`${name} is read whole`, async () => {
    const bytes = new Uint8Array(Buffer.from(content)).buffer;
    const surfaces = [...(await readSurfaces(format, bytes, ""))];
    const triangles = surfaces.map(({ name, positions, indices }) => [
      name,
      (indices?.length ?? positions.length / 3) / 3,
    ]);
    expect(Object.fromEntries(triangles)).toEqual(parts);
    for (const { positions } of surfaces) expect(Math.max(...positions)).toBe(reach);
  });
}

test("an OBJ whose faces name normals that it lacks has none", async () => {
  const obj = "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1/1/1 2/2/2 3/3/3\n";
  const [surface] = [...(await readSurfaces("obj", new TextEncoder().encode(obj).buffer, ""))];
  expect(surface?.normals).toBeNull();
});

/** The corners of an L, then those of a window in it. */
const L = ["4 0 0", "4 1 0", "1 1 0", "1 4 0", "0 4 0", "0 0 0", "2 .2 0", "2 .7 0", "3 .7 0", "3 .2 0"];
const outlined: Record<string, { format: MeshFormat; content: string; area: number }> = {
  "an OBJ face": { format: "obj", content: `${L.map((point) => `v ${point}\n`).join("")}f 1 2 3 4 -6 -5`, area: 7 },
  "a PLY face": {
    format: "ply",
    content: `ply\nformat ascii 1.0\nelement vertex 10\nproperty float x\nproperty float y\nproperty float z
element face 1\nproperty list uchar int vertex_index\nend_header\n${L.join("\n")}\n6 0 1 2 3 4 5\n`,
    area: 7,
  },
  "a COLLADA face with a hole": {
    format: "dae",
    content: colladaWith(
      `<polygons count="2"><input semantic="VERTEX" source="#v" offset="0"/>
      <ph><p>0 1 2 3 4 5</p><h>6 7 8 9</h></ph><p>6 7 8</p></polygons>`,
      `<node id="n">${body}</node>`,
      L.join(" "),
    ),
    area: 7 - 0.5 + 0.25,
  },
};

for (const [name, { format, content, area }] of Object.entries(outlined)) {
  test(`${name} is filled up to its outline`, async () => {
    const bytes = new Uint8Array(Buffer.from(content)).buffer;
    const { positions, indices } = packMeshes(await readSurfaces(format, bytes, "")).meshes[0]!;
    const corners = Array.from(indices, (row) => positions.subarray(row * 3));
    let sum = 0;
    for (let at = 0; at < corners.length; at += 3) {
      const [a, b, c] = corners.slice(at, at + 3);
      sum += Math.abs((b![0]! - a![0]!) * (c![1]! - a![1]!) - (b![1]! - a![1]!) * (c![0]! - a![0]!)) / 2;
    }
    expect(sum).toBeCloseTo(area);
  });
}
