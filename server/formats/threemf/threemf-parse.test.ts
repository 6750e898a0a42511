import { expect, test } from "vitest";
import { zip } from "../../../testing/samples.ts";
import { openArchive } from "../../files/archive-reader.ts";
import { parseThreeMfParts, readWholeMesh } from "./threemf-parse.ts";

/** One triangle, `size` long on two sides, with its right angle at the origin. */
const mesh = (size = 1) => `<mesh>
  <vertices><vertex x="0" y="0" z="0"/><vertex x="${size}" y="0" z="0"/><vertex x="0" y="${size}" z="0"/></vertices>
  <triangles><triangle v1="0" v2="1" v3="2"/></triangles>
</mesh>`;
const moved = (x: number) => `transform="1 0 0 0 1 0 0 0 1 ${x} 0 0"`;
const object = (id: number | string, body: string, name = "") =>
  `<object id="${id}" type="model"${name && ` name="${name}"`}>${body}</object>`;
const assembly = (...components: string[]) => `<components>${components.join("")}</components>`;
const model = (objects: string[], items: string[] = []) =>
  `<?xml version="1.0"?><model><resources>${objects.join("\n")}</resources><build>${items.join("\n")}</build></model>`;

const open = (main: string, others: Record<string, string> = {}) =>
  openArchive(zip({ "3D/3dmodel.model": main, ...others }));

/** Each part as its name, its number of triangles and where its first corner and its last one lie on the x axis. */
function summary(main: string, others?: Record<string, string>): string[] {
  return parseThreeMfParts(open(main, others), { packed: true }).map(({ name, positions, indices }) => {
    const corner = (index: number) => positions[indices.at(index)! * 3];
    return `${name}: ${indices.length / 3} from ${corner(0)} to ${corner(-2)}`;
  });
}

const packages: Record<string, { main: string; others?: Record<string, string>; parts: string[] }> = {
  "build items give named parts at their places": {
    main: model(
      [object(1, mesh(), "Cube &amp; 球"), object(2, mesh(2))],
      [`<item objectid="2" ${moved(10)}/>`, `<item objectid="1"/>`, `<item objectid="7"/>`],
    ),
    parts: ["part_1: 1 from 10 to 12", "Cube & 球: 1 from 0 to 1"],
  },
  "components become parts, and what lies below one is merged": {
    main: model(
      [
        object(1, mesh(), "unused name"),
        object(2, assembly(`<component objectid="1"/>`, `<component objectid="1" ${moved(5)}/>`)),
        object(3, assembly(`<component objectid="1" ${moved(1)}/>`, `<component objectid="2" ${moved(2)}/>`)),
      ],
      [`<item objectid="3" ${moved(100)}/>`],
    ),
    parts: ["part_1: 1 from 101 to 102", "part_2: 2 from 102 to 108"],
  },
  "a project whose objects lie in files of their own, as slicers with the production extension write it": {
    main: model(
      [
        object(
          8,
          assembly(
            `<component p:path="/3D/Objects/a &amp; b_1.model" objectid="1" p:UUID="x" ${moved(1)}/>`,
            `<component p:path="/3D/Objects/a &amp; b_1.model" objectid="2" p:UUID="y" ${moved(2)}/>`,
          ),
        ),
      ],
      [`<item objectid="8" p:UUID="z" ${moved(10)} printable="1"/>`],
    ),
    others: { "3D/Objects/a & b_1.model": model([object(1, mesh()), object(2, mesh(3))]) },
    parts: ["a & b_1: 1 from 11 to 12", "a & b_1: 1 from 12 to 15"],
  },
  "an item of another file gets all its meshes when the object it names isn't there": {
    main: model([], [`<item p:path="/3D/foo v2.stl_2.model" objectid="9"/>`, `<item p:path="/gone.model"/>`]),
    others: { "3D/foo v2.stl_2.model": model([object(1, mesh()), object(2, mesh(4))]) },
    parts: ["foo v2: 2 from 0 to 4"],
  },
  "without build items every mesh is a part, in the order of the ids": {
    main: model([object("b", mesh(3)), object(10, mesh(2), "ten"), object(9, mesh(1)), object(1, assembly())]),
    parts: ["part_1: 1 from 0 to 1", "part_2: 1 from 0 to 2", "part_3: 1 from 0 to 3"],
  },
  "attributes in another order, with a prefix, or missing": {
    main: model([
      object(
        1,
        `<mesh><vertex y='5' x='5' z='5'/><vertex z="0" m:x="2"/><vertex x="" y="1" z="1e1mm"/>
        <triangle v2="1" v3="2"/></mesh>`,
      ),
    ]),
    parts: ["part_1: 1 from 0 to 2"],
  },
  "elements that end with a tag of their own, and a prefix in front of every name": {
    main: model(
      [object(1, mesh(), "Cube"), object(2, assembly(`<component objectid="1" ${moved(1)}/>`))],
      [`<item objectid="2" ${moved(10)}/>`, `<item objectid="1"/>`],
    )
      .replace(
        /<(vertex|triangle|component|item)( [^>]*)\/>/g,
        "<$1$2><metadatagroup>\n<!-- none --></metadatagroup></$1>",
      )
      .replace(/<(\/?)(?=\w)/g, "<$1ns0:"),
    parts: ["part_1: 1 from 11 to 12", "Cube: 1 from 0 to 1"],
  },
};
for (const [name, { main, others, parts }] of Object.entries(packages)) {
  test(`3MF parts: ${name}`, () => {
    expect(summary(main, others)).toEqual(parts);
  });
}

test("a turned and moved part keeps the file's precision when it is to be split off", () => {
  const turned = `<item objectid="1" transform="0 1 0 -1 0 0 0 0 1 0.1 0 0"/>`;
  const [part] = parseThreeMfParts(open(model([object(1, mesh())], [turned])));
  expect([...part!.verts]).toEqual([0.1, 0, 0, 0.1, 1, 0, -0.9, 0, 0]);
});

test("the whole mesh also holds what an object that nobody builds refers to", () => {
  const main = model([object(1, mesh()), object(2, assembly(`<component objectid="1" ${moved(3)}/>`))]);
  expect(summary(main)).toHaveLength(1);
  expect([...readWholeMesh(open(main)).tris]).toEqual([0, 1, 2, 3, 4, 5]);
});

test("exact components are the object that they name and nothing else", () => {
  const parts = "/3D/parts.model";
  const reference = (id: number, x: number) => `<component p:path="${parts}" objectid="${id}" ${moved(x)}/>`;
  const main = model(
    [object(1, assembly(reference(0, 10), reference(8, 20), reference(9, 30), reference(99, 40)))],
    [`<item objectid="1"/>`, `<item p:path="${parts}" objectid="99" ${moved(50)}/>`],
  );
  // Each object refers to the one before it, and only the first has a mesh.
  const nested = Array.from({ length: 9 }, (_, id) => object(id + 1, assembly(`<component objectid="${id}"/>`)));
  const archive = open(main, { "3D/parts.model": model([object(0, mesh()), ...nested]) });
  const { verts, tris } = readWholeMesh(archive, { withExactComponents: true });
  expect([...tris].filter((_, at) => at % 3 === 0).map((vertex) => verts[vertex * 3])).toEqual([10, 20, 50]);
});

const twice = (id: number) => assembly(`<component objectid="${id}"/>`, `<component objectid="${id}"/>`);
const chain = (length: number) => Array.from({ length }, (_, id) => object(id, id === 0 ? "" : twice(id - 1)));
const refusals: Record<string, [main: string, message: string]> = {
  "no mesh": [model([object(1, assembly())], [`<item objectid="1"/>`]), "No parts found in 3MF file"],
  "a component that holds itself": [
    model([object(1, assembly(`<component objectid="1"/>`))], [`<item objectid="1"/>`]),
    "3MF components refer to each other without end",
  ],
  "components that double forty times": [
    model(chain(40), [`<item objectid="39"/>`]),
    "3MF components refer to each other without end",
  ],
  "more triangles than memory": [
    model(
      [
        object(1, `<mesh>${`<vertex/>`.repeat(3)}${"<triangle/>".repeat(30_000)}</mesh>`),
        object(2, assembly(...Array(1000).fill(`<component objectid="1"/>`))),
      ],
      [`<item objectid="2"/>`],
    ),
    "3MF file is too large",
  ],
};
for (const [name, [main, message]] of Object.entries(refusals)) {
  test(`a 3MF package with ${name} is refused`, () => {
    expect(() => parseThreeMfParts(open(main))).toThrow(message);
  });
}

test("the main model is found in any letter case", () => {
  const main = model([object(1, mesh(), "Cube")], [`<item objectid="1"/>`]);
  expect(parseThreeMfParts(openArchive(zip({ "3D/3DModel.model": main })))).toHaveLength(1);
});

test("a package without a model is refused", () => {
  expect(() => parseThreeMfParts(openArchive(zip({ "a.txt": "a" })))).toThrow("No 3dmodel.model found");
});
