import { expect, test } from "vitest";
import { type MeshFormat, readSurfaces } from "./mesh-readers.ts";

const polygonsOf = (polygons: string) => `<?xml version="1.0" encoding="utf-8"?>
<COLLADA version="1.4.1"><asset/><library_geometries><geometry id="g"><mesh>
  <source id="s"><float_array id="a" count="12">0 0 0 4 0 0 4 2,5 0 0 2,5 0</float_array>
    <technique_common><accessor source="#a" count="4" stride="3"/></technique_common></source>
  <vertices id="v"><input semantic="POSITION" source="#s"/></vertices>
  <polygons count="2"><input semantic="VERTEX" source="#v" offset="0"/>${polygons}</polygons>
</mesh></geometry></library_geometries>
<library_visual_scenes><visual_scene id="w"><node name="SketchUp"><instance_geometry url="#g"/></node></visual_scene></library_visual_scenes>
<scene><instance_visual_scene url="#w"/></scene></COLLADA>`;

const files: Record<string, { format: MeshFormat; text: string; triangles: number }> = {
  "an OBJ object with a loose edge": {
    format: "obj",
    text: "o part\nv 0 0 0\nv 4 0 0\nv 4 2 0\nv 0 2 0\nf 1 2 3 4\nl 1 3\n",
    triangles: 2,
  },
  "an STL text in capital letters": {
    format: "stl",
    text: `SOLID part
  FACET NORMAL 0.0E+00 0.0E+00 1.0E+00
    OUTER LOOP
      VERTEX 0.0E+00 0.0E+00 0.0E+00
      VERTEX 4.0E+00 0.0E+00 0.0E+00
      VERTEX 4.0E+00 2.0E+00 0.0E+00
    ENDLOOP
  ENDFACET
ENDSOLID part
`,
    triangles: 1,
  },
  "COLLADA polygons with an element each": {
    format: "dae",
    text: polygonsOf("<p>0 1 2 3</p>\n<p>0 1 2</p>"),
    triangles: 3,
  },
};

for (const [name, { format, text, triangles }] of Object.entries(files)) {
  test(`${name} is read whole`, async () => {
    const surfaces = [...(await readSurfaces(format, new TextEncoder().encode(text).buffer, ""))];
    const corners = surfaces.reduce(
      (sum, { positions, indices }) => sum + (indices?.length ?? positions.length / 3),
      0,
    );
    expect(corners / 3).toBe(triangles);
  });
}
