import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { zip } from "../../../testing/samples.ts";
import { registerArchiveCoverRoutes, registerCoverRoutes } from "./covers.ts";

async function startCovers() {
  const library = openAssetLibrary();
  const ask = await serveToCaller((app) => {
    registerArchiveCoverRoutes(app, library);
    registerCoverRoutes(app, library);
  });
  const { downloads, covers } = library.DIRS;
  const read = (root: string, name: string) => {
    const path = join(root, name);
    return existsSync(path) ? readFileSync(path, "utf8") : null;
  };
  return {
    ...library,
    ask,
    put: (name: string, text: string) => putFile(join(downloads, name), text),
    inDownloads: (name: string) => read(downloads, name),
    inCovers: (name: string) => read(covers, name),
  };
}

const picture = (text: string, type = "png") => `data:image/${type};base64,${Buffer.from(text).toString("base64")}`;

test("an uploaded cover takes the place of the old one", async () => {
  const { db, DIRS, ask, put, inDownloads, inCovers, events, getModelById } = await startCovers();
  addAsset(db, { id: "a", folder: "kit", cover: "cover.png", version: 3 });
  addAsset(db, { id: "b", cover: "old.jpg" });
  put("kit/cover.png", "old");
  putFile(join(DIRS.covers, "old.jpg"), "old");
  for (const id of ["a", "b", "a"]) {
    expect((await ask(`PATCH /api/models/${id}/cover`, { coverDataUrl: picture("new", "svg+xml") })).body).toEqual({
      success: true,
      cover: `${id}.png`,
    });
  }
  expect([inDownloads("kit/cover.png"), inCovers("old.jpg"), inCovers("a.png")]).toEqual([null, null, "new"]);
  expect(getModelById("a")).toMatchObject({ cover: "a.png", version: 5 });
  expect(events[0]).toEqual(["model.updated", { id: "a", field: "cover" }]);
});

const keptCovers = {
  "the asset lists it as a file": { files: [{ name: "cover.png", localName: "cover.png", downloaded: true }] },
  "another asset shows it": {},
};
for (const [reason, asset] of Object.entries(keptCovers)) {
  test(`the old cover stays when ${reason}`, async () => {
    const { db, ask, put, inDownloads } = await startCovers();
    addAsset(db, { id: "a", folder: "kit", cover: "cover.png", ...asset });
    if (!("files" in asset)) addAsset(db, { id: "b", folder: "kit", cover: "cover.png" });
    put("kit/cover.png", "old");
    await ask("PATCH /api/models/a/cover", { coverDataUrl: picture("new") });
    expect(inDownloads("kit/cover.png")).toBe("old");
  });
}

test("a picture of a file is stored under the name by which the page finds it", async () => {
  const { db, ask, inCovers } = await startCovers();
  addAsset(db, { id: "m1" });
  const { body } = await ask("PATCH /api/models/m1/file-thumbnail", {
    fileKey: "a.stl",
    coverDataUrl: picture("small"),
  });
  expect(body).toEqual({ success: true, url: "/covers/m1_ft_4d4e3e31.jpg" });
  expect(inCovers("m1_ft_4d4e3e31.jpg")).toBe("small");
});

test("the first real picture of an archive becomes the cover, wherever there is room for it", async () => {
  const { db, ask, put, inDownloads, inCovers, getModelById } = await startCovers();
  const archivePath = putFile(
    join(createTestFolder(), "kit.zip"),
    zip({ "__MACOSX/._photo.jpg": "system", "a.stl": "solid", "sub/photo.JPG": "picture", "b.png": "second" }),
  );
  const names = ["__MACOSX/._photo.jpg", "a.stl", "sub/photo.JPG", "b.png"];
  const files = names.map((name) => ({ name, archivePath: `${archivePath}::${name}` }));
  addAsset(db, { id: "empty", folder: "empty", files });
  addAsset(db, { id: "taken", folder: "taken", files });
  addAsset(db, { id: "indexed", folder: join(archivePath, ".."), files });
  addAsset(db, { id: "homeless", files });
  put("taken/cover.png", "the user's own");
  const take = async (id: string) => (await ask(`POST /api/models/${id}/cover-from-zip`)).body;

  expect(await take("empty")).toEqual({ cover: "cover.png" });
  expect(await take("taken")).toEqual({ cover: "taken.png" });
  expect(await take("indexed")).toEqual({ cover: "indexed.png" });
  expect(await take("homeless")).toEqual({ error: "The asset has no folder for a cover" });
  expect([inDownloads("empty/cover.png"), inCovers("taken.png"), inCovers("indexed.png")]).toEqual(
    Array(3).fill("picture"),
  );
  expect(inDownloads("taken/cover.png")).toBe("the user's own");
  expect(await take("empty")).toEqual({ cover: "cover.png", already: true });
  expect(getModelById("empty")!.version).toBe(1);
});

test("a cover that can't be had is refused with the reason", async () => {
  const { db, DIRS, ask, inCovers } = await startCovers();
  const archivePath = putFile(join(DIRS.downloads, "kit.zip"), zip({ "a.png": "picture" }));
  const inArchive = (address: string) => [{ name: "a.png", archivePath: address }];
  addAsset(db, { id: "a", cover: "../config.json" });
  addAsset(db, { id: "trashed", deleted: true });
  addAsset(db, { id: "lost", folder: "a", files: inArchive("/gone.zip::a.png") });
  addAsset(db, { id: "other", folder: "a", files: inArchive(`${archivePath}::b.png`) });
  const coverDataUrl = picture("new");
  const coverFormat = "Invalid cover format: only image/* MIME types accepted (jpeg/png/webp/gif)";
  const thumbnailFormat = "Invalid thumbnail format: only image/* MIME types accepted (jpeg/png/webp)";
  for (const [request, body, status, error] of [
    ["PATCH /api/models/a/cover", {}, 400, "coverDataUrl required"],
    ["PATCH /api/models/a/cover", { coverDataUrl: picture("new", "bmp") }, 400, coverFormat],
    ["PATCH /api/models/trashed/cover", { coverDataUrl }, 404, "Not found"],
    ["PATCH /api/models/a/cover", { coverDataUrl }, 500, "OWNED_PATH_REFUSED"],
    ["PATCH /api/models/a/file-thumbnail", { coverDataUrl }, 400, "fileKey and coverDataUrl required"],
    ["PATCH /api/models/a/file-thumbnail", { fileKey: "a", coverDataUrl: picture("", "gif") }, 400, thumbnailFormat],
    ["PATCH /api/models/trashed/file-thumbnail", { fileKey: "a", coverDataUrl }, 404, "Not found"],
    ["POST /api/models/gone/cover-from-zip", {}, 404, "Model not found"],
    ["POST /api/models/trashed/cover-from-zip", {}, 404, "No image in ZIP"],
    ["POST /api/models/lost/cover-from-zip", {}, 404, "ZIP not found"],
    ["POST /api/models/other/cover-from-zip", {}, 404, "Entry not found in ZIP"],
  ] as const) {
    expect(await ask(request, body), request).toMatchObject({ status, body: { error } });
  }
  expect(inCovers("a.png")).toBeNull();
});
