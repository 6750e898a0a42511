import { mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { processorSeconds } from "../../../testing/processor-time.ts";
import { threeMf, zip } from "../../../testing/samples.ts";
import type { ObjPackage } from "./obj-package.ts";
import { analyzeProjectPackage } from "./project-package-semantics.ts";

const BUILD = `<resources><Object id="1"/><objects/></resources><build><item objectid="1"/><item objectid="1"/></build>`;
const CONTENT_TYPES = { "[Content_Types].xml": "" };

const singleFiles: [what: string, name: string, content: Uint8Array, analysis: object][] = [
  [
    "a 3MF project",
    "a.3mf",
    zip({
      ...CONTENT_TYPES,
      "3D/Objects/a.model": BUILD.padStart(1024 * 1024 + 20), // an element lies across two pieces of the text
      "Metadata/plate_1.png": "",
    }),
    {
      kind: "3mf_project",
      status: "ready",
      opaque: false,
      modelParts: 1,
      objects: 1,
      buildItems: 2,
      embeddedThumbnails: 1,
    },
  ],
  [
    "a 3MF without its list of types",
    "a.3mf",
    zip({ "3D/a.model": BUILD }),
    { kind: "3mf_project", status: "review", damaged: true, reason: "invalid_3mf_structure" },
  ],
  [
    "a 3MF that is none",
    "a.3mf",
    Buffer.from("text"),
    { kind: "3mf_project", status: "review", damaged: true, reason: "damaged_3mf_archive" },
  ],
  [
    "a 3MF that inflates beyond measure",
    "a.3mf",
    zip({ ...CONTENT_TYPES, "3D/a.model": Buffer.alloc(65 * 1024 * 1024) }),
    { kind: "3mf_project", status: "ready", opaque: true, reason: "archive_too_large_for_inline_inspection" },
  ],
  [
    "a product package",
    "a.ZIP",
    zip({ "manifest.json": "", "product.json": "", "files/a.stl": "" }),
    { kind: "productpack_archive", status: "ready", opaque: true, entryCount: 3, modelFileCount: 1, reason: null },
  ],
  ["an archive of models", "a.zip", zip({ "in/a.STL": "" }), { kind: "model_archive", modelFileCount: 1 }],
  ["an archive of other files", "a.zip", zip({ "a.txt": "" }), { kind: "data_archive", status: "ready" }],
  ["an archive of folders", "a.zip", zip({ "in/": "" }), { kind: "empty_archive", status: "review", entryCount: 0 }],
  [
    "an archive that is none",
    "a.zip",
    Buffer.from("text"),
    { kind: "damaged_archive", status: "review", opaque: true, damaged: true, reason: "damaged_zip_archive" },
  ],
  ["a file without an ending", "README", Buffer.from("text"), { kind: "single_asset", reason: "unknown_format" }],
];
for (const [what, name, content, analysis] of singleFiles) {
  test(`${what} is recognised`, async () => {
    const sourceRoot = createTestFolder();
    const filePaths = [putFile(join(sourceRoot, name), content)];
    expect(await analyzeProjectPackage({ sourceRoot, filePaths })).toMatchObject(analysis);
  });
}

test("an archive is opened up to the given size", async () => {
  const sourceRoot = createTestFolder();
  for (const [name, content] of Object.entries({ "a.zip": zip({ "a.stl": "" }), "a.3mf": threeMf() })) {
    const filePaths = [putFile(join(sourceRoot, name), content)];
    const analyze = (maxArchiveBytes: number) => analyzeProjectPackage({ sourceRoot, filePaths, maxArchiveBytes });
    expect(await analyze(content.length)).not.toHaveProperty("reason", "archive_too_large_for_inline_inspection");
    expect(await analyze(content.length - 1)).toMatchObject({
      status: "ready",
      opaque: true,
      reason: "archive_too_large_for_inline_inspection",
    });
  }
});

test("a model's materials and textures are found, missed, or not looked at", async () => {
  const folder = createTestFolder();
  const sourceRoot = join(folder, "project");
  const put = (name: string, content = "") => putFile(join(sourceRoot, name), content);
  putFile(join(folder, "secret.mtl"), "map_Kd never-read.png");
  const objFile = put("models/a.OBJ", 'o a\r\n  mtllib "../my wood.mtl"\r\nmtllib gone.mtl\nmtllib ../../secret.mtl\n');
  put("my wood.mtl", "newmtl a\n\tmap_kd -s 1 1 1 textures\\wood.png\nmap_Kd my wood.png\nbump out/a.png\nKd 1 1 1");
  put("textures/wood.png");
  mkdirSync(join(folder, "outside"));
  putFile(join(folder, "outside", "a.png"));
  symlinkSync(join(folder, "outside"), join(sourceRoot, "out"));

  const texture = { kind: "texture", from: "my wood.mtl" };
  const filePaths = [put("b.3mf"), objFile];
  expect(await analyzeProjectPackage({ sourceRoot, filePaths })).toEqual({
    kind: "obj_dependency_package",
    status: "review",
    primaryFiles: ["models/a.OBJ"],
    dependencies: [
      {
        kind: "material",
        from: "models/a.OBJ",
        reference: "../my wood.mtl",
        unsafe: false,
        relativePath: "my wood.mtl",
        exists: true,
      },
      {
        ...texture,
        reference: "textures\\wood.png",
        unsafe: false,
        relativePath: "textures/wood.png",
        exists: true,
      },
      { ...texture, reference: "my wood.png", unsafe: false, relativePath: "my wood.png", exists: false },
      { ...texture, reference: "out/a.png", unsafe: true, relativePath: null, exists: false },
      {
        kind: "material",
        from: "models/a.OBJ",
        reference: "gone.mtl",
        unsafe: false,
        relativePath: "models/gone.mtl",
        exists: false,
      },
      {
        kind: "material",
        from: "models/a.OBJ",
        reference: "../../secret.mtl",
        unsafe: true,
        relativePath: null,
        exists: false,
      },
    ],
    missingDependencies: ["my wood.png", "gone.mtl"],
    unsafeReferences: ["out/a.png", "../../secret.mtl"],
  });
  put("models/a.OBJ", "mtllib a.mtl");
  put("models/a.mtl", "map_Kd ../textures/wood.png");
  expect(await analyzeProjectPackage({ sourceRoot, filePaths })).toMatchObject({ status: "ready" });
});

test("a model of empty lines is read at once, whatever ends them", async () => {
  const sourceRoot = createTestFolder();
  const filePaths = [putFile(join(sourceRoot, "a.obj"), `${"\r".repeat(2_000_000)}mtllib gone.mtl`)];
  const analysis = await analyzeProjectPackage({ sourceRoot, filePaths });
  expect(analysis).toMatchObject({ missingDependencies: ["gone.mtl"] });
});

test("a material that a model names over and over is read once", async () => {
  const sourceRoot = createTestFolder();
  const filePaths = [putFile(join(sourceRoot, "a.obj"), "mtllib a.mtl\nmtllib ./a.mtl\n".repeat(200))];
  putFile(join(sourceRoot, "a.mtl"), "map_Kd gone.png\n".repeat(300));
  const analysis = (await analyzeProjectPackage({ sourceRoot, filePaths })) as ObjPackage;
  expect(analysis.dependencies).toHaveLength(400 + 300);
  expect(analysis.missingDependencies).toHaveLength(300);
});

test("names in a 3MF that are made to be searched for long are not", async () => {
  const sourceRoot = createTestFolder();
  const names = Array.from({ length: 10 }, (_, index) => `${"plate".repeat(13_000)}${index}`);
  const content = zip({
    ...CONTENT_TYPES,
    "3D/a.model": BUILD,
    ...Object.fromEntries(names.map((name) => [name, ""])),
  });
  const filePaths = [putFile(join(sourceRoot, "a.3mf"), content)];
  const work = await processorSeconds(async () => {
    expect(await analyzeProjectPackage({ sourceRoot, filePaths })).toMatchObject({ embeddedThumbnails: 0 });
  });
  expect(work).toBeLessThan(1);
});

test("a project folder names its first 20 files", async () => {
  const filePaths = Array.from({ length: 25 }, (_, index) => `/in/parts/${index}.stl`);
  const analysis = await analyzeProjectPackage({ sourceRoot: "/in", filePaths });
  expect(analysis).toMatchObject({ kind: "project_folder", status: "ready", fileCount: 25, reason: null });
  expect(analysis).toHaveProperty(
    "primaryFiles",
    filePaths.slice(0, 20).map((path) => path.slice("/in/".length)),
  );
});
