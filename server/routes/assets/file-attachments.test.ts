import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { registerFileAttachmentRoutes } from "./file-attachments.ts";

async function startAttachments() {
  const library = openAssetLibrary();
  return { ...library, ask: await serveToCaller((app) => registerFileAttachmentRoutes(app, library)) };
}

const data = Buffer.from("how to").toString("base64");

test("a file of any kind is added to an asset, in its folder", async () => {
  const { db, DIRS, ask, getModelById, events } = await startAttachments();
  addAsset(db, { id: "a", folder: "dragon", deleted: true });
  const attachment = { filename: "说明 1.txt", data, description: "read me" };
  const { body } = await ask("POST /api/models/a/upload-any", attachment);
  const { localName } = body;
  expect(body).toEqual({ ok: true, localName, fileType: "txt", size: 6, assetType: "document" });
  expect(localName).toMatch(/^a_\d{13}_说明_1\.txt$/);
  expect(readFileSync(join(DIRS.downloads, "dragon", localName), "utf8")).toBe("how to");
  expect(getModelById("a")).toMatchObject({ version: 2, files: [{ name: "说明 1.txt", localName, size: 6 }] });
  expect(db.prepare("SELECT localName, description, versionNote FROM model_files").all()).toEqual([
    { localName: join("dragon", localName), description: "read me", versionNote: null },
  ]);
  expect(events).toEqual([["model.file_added", { id: "a", filename: "说明 1.txt", fileType: "txt", size: 6 }]]);
});

test("what isn't a file for an asset is refused before anything is written", async () => {
  const { db, DIRS, ask } = await startAttachments();
  addAsset(db, { id: "a" });
  for (const [id, body, status, error] of [
    ["a", { filename: "a.txt" }, 400, "filename and data required"],
    ["gone", { filename: "a.txt", data }, 404, "Model not found"],
    ["a", { filename: "setup.EXE", data }, 400, "File type not allowed"],
  ] as const) {
    expect(await ask(`POST /api/models/${id}/upload-any`, body)).toMatchObject({ status, body: { error } });
  }
  expect(readdirSync(DIRS.downloads)).toEqual([]);
});

test("the files and assets are counted by their kinds", async () => {
  const { db, ask } = await startAttachments();
  const files = [
    { name: "a.stl", localName: "a.stl", downloaded: true, size: 3 },
    { name: "b.stl", size: 4 },
    { name: "c.txt", size: 5 },
  ];
  addAsset(db, { id: "a", files });
  addAsset(db, { id: "trashed", files: [{ name: "old.txt", size: 7 }], deleted: true });
  db.exec("UPDATE model_files SET isCurrentVer = 0 WHERE name = 'old.txt'");
  expect((await ask("GET /api/files/stats")).body).toEqual({
    byFileType: [
      { fileType: "stl", count: 2, totalBytes: 7, downloaded: 1 },
      { fileType: "txt", count: 1, totalBytes: 5, downloaded: 0 },
    ],
    byAssetType: [{ assetType: "3d_model", count: 1 }],
  });
});
