import { mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { serveToCaller } from "../../../testing/asset-library.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { registerClassifyFoldersRoute } from "./classify-folders.ts";

const CLASSIFY = "POST /api/import/classify-folders";

const startClassifying = () =>
  serveToCaller((app) =>
    registerClassifyFoldersRoute(app, {
      localOnly: (_req, _res, next) => next(),
      csrfGuard: (_req, _res, next) => next(),
    }),
  );

test("each chosen path is told apart, in the order given", async () => {
  const root = createTestFolder();
  const put = (path: string) => putFile(join(root, path));
  mkdirSync(join(root, "By name.LIBRARY"));
  put("signed/images/ABC.INFO/metadata.json");
  put("unsigned/images/ABC.info/picture.png");
  put("unsigned/images/metadata.json");
  put("file.library");
  symlinkSync(join(root, "signed"), join(root, "link"));
  const ask = await startClassifying();
  const folders = ["By name.LIBRARY", "signed", "unsigned", "file.library", "link", "gone"];
  const folderPaths = [...folders.map((name) => join(root, name)), "", null, `/${"a".repeat(5_000)}`];
  const { body } = await ask(CLASSIFY, { folderPaths });
  const invalid = { kind: "invalid", code: "IMPORT_DIRECTORY_NOT_FOUND" };
  expect(body.sources).toEqual(
    [{ kind: "eagle-library" }, { kind: "eagle-library" }, { kind: "folder" }, ...Array(6).fill(invalid)].map(
      (source, index) => ({ index, ...source }),
    ),
  );
});

test("between 1 and 200 paths can be asked about", async () => {
  const ask = await startClassifying();
  expect((await ask(CLASSIFY, { folderPaths: Array(200).fill("/gone") })).body.sources).toHaveLength(200);
  for (const folderPaths of [undefined, "/gone", [], Array(201).fill("/gone")]) {
    const answer = await ask(CLASSIFY, { folderPaths });
    expect(answer).toMatchObject({
      status: 400,
      body: { error: "folderPaths must contain between 1 and 200 folders." },
    });
  }
});
