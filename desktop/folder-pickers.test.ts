import { join } from "node:path";
import { expect, test } from "vitest";
import { openTestDesktop } from "../testing/desktop.ts";
import { createTestFolder, putFile } from "../testing/folders.ts";
import { setupFolderPickers } from "./folder-pickers.ts";
import { setupSlicerIPC } from "./slicers/slicers.ts";

test("models in a folder that the user has chosen open without a question, those beside it don't", async () => {
  const { context, call, answers, record } = await openTestDesktop();
  setupFolderPickers(context);
  setupSlicerIPC(context);
  expect(await call("show-relink-folder-dialog")).toBeNull();
  expect(await call("show-multi-folder-dialog")).toEqual([]);

  const chosen = [createTestFolder(), createTestFolder()];
  answers.open = ({ pick }) => (pick === "folders" ? chosen : chosen.slice(0, 1));
  expect(await call("show-multi-folder-dialog")).toEqual(chosen);
  expect(await call("open-in-slicer", putFile(join(chosen[1]!, "lamp.stl")))).toEqual({ ok: true });
  expect(record.messages).toEqual([]);
  expect(await call("open-in-slicer", putFile(join(createTestFolder(), "lamp.stl")))).toMatchObject({ ok: false });
  expect(record.messages).toHaveLength(1);
});

const plugins = [
  { file: "/home/ann/tidier.zip", chosen: "/home/ann/tidier.zip" },
  { file: "/home/ann/tidier/manifest.json", chosen: "/home/ann/tidier" },
];
for (const { file, chosen } of plugins) {
  test(`whoever picks ${file} chooses the plug-in ${chosen}`, async () => {
    const { context, call, answers } = await openTestDesktop();
    setupFolderPickers(context);
    answers.open = ({ pick }) => (pick === "file" ? [file] : []);
    expect(await call("show-plugin-dialog")).toBe(chosen);
  });
}
