/*
 * Exercises the export of a product as a package, over HTTP and by reading back what came out.
 * startExport builds the scene that the tests share, a product and a linked asset with a file of
 * four bytes each, which some tests change before they ask. preflight tells what an export would
 * contain or lack; exportAndRead does the export and parses the package, so one that its own
 * reader refuses fails there.
 */
import { createHash } from "node:crypto";
import { rmSync } from "node:fs";
import { basename, join } from "node:path";
import { buffer } from "node:stream/consumers";
import { expect, test } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { putPackage } from "../../../testing/product-package.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { openArchive } from "../../files/archive-reader.ts";
import { exportProductPack } from "../../products/export/package-export.ts";
import { inspectProductPackFile } from "../../products/package/package-reader.ts";
import { requireProduct } from "../../products/product-asset.ts";
import { registerProductExportRoutes } from "./product-export.ts";

const EXPORT = "/api/product-pack/lamp-0001/export";

/** A lamp with a picture, a bulb with one of the same name, and both are a product. */
async function startExport() {
  const library = openAssetLibrary();
  const { db, DIRS } = library;
  // One entry gives the bulb's picture a role; the other names a picture on the web, which the
  // product lists by its address.
  const media = [
    { assetId: "bulb", name: "photo.png", role: "detail_image", usageRights: "mine" },
    { path: "https://shop.example/far.png" },
  ];
  const photo = { name: "Photo.PNG", localName: "photo.png", downloaded: true };
  // The lamp's remote.png was never downloaded: it neither adds to the declared files nor holds up
  // the export.
  addAsset(db, {
    id: "lamp-0001",
    name: "台灯",
    assetType: "product",
    folder: "lamp",
    files: [photo, { name: "remote.png", url: "https://shop.example/remote.png", downloaded: false }],
    properties: { sku: "杯子/A-01", media },
  });
  putFile(join(DIRS.downloads, "lamp/photo.png"), "lamp");
  addAsset(db, { id: "bulb", folder: "bulb", files: [{ ...photo, name: "photo.png" }] });
  putFile(join(DIRS.downloads, "bulb/photo.png"), "bulb");
  link("bulb");
  const address = await serveRoutes((app) => registerProductExportRoutes(app, library));
  return { ...library, address, link, preflight, exportAndRead };

  function link(id: string) {
    db.prepare(`
      INSERT INTO asset_edges (source_asset_id, target_asset_id, relation) VALUES ('lamp-0001', ?, 'product_asset')
    `).run(id);
  }

  async function preflight() {
    return (await fetch(`${address}${EXPORT}-preflight`)).json();
  }

  /** Exports the product and reads the package again. */
  async function exportAndRead() {
    const answer = await fetch(address + EXPORT);
    // Thrown here, the text of a refusal shows in the failed test; otherwise the package reader
    // would get it as if it were an archive.
    if (!answer.ok) throw new Error(await answer.text());
    const pack = await inspectProductPackFile(putPackage(Buffer.from(await answer.arrayBuffer())));
    return { ...pack, names: pack.assets.map(({ name }) => name), headers: answer.headers };
  }
}

test("a product leaves with the files of all that belongs to it, and what was said of each", async () => {
  const { preflight, exportAndRead } = await startExport();
  // Both photos have 4 bytes, which makes 8. In the suggested name, each of the three characters
  // 杯, 子 and / becomes an underscore.
  expect(await preflight()).toEqual({
    ready: true,
    missing: [],
    linkedAssetCount: 1,
    declaredFileCount: 2,
    totalBytes: 8,
    suggestedFilename: "___A-01.productpack",
  });
  const { headers, names, product, manifest, compatibility } = await exportAndRead();
  expect(headers.get("Content-Type")).toBe("application/vnd.plivora.productpack+zip");
  expect(headers.get("Content-Disposition")).toBe('attachment; filename="___A-01.productpack"');
  // Photo.PNG and photo.png differ only in case and would be one file on some systems, so the
  // second gets a number.
  expect(names).toEqual(["assets/images/Photo.PNG", "assets/images/photo_2.png"]);
  expect(compatibility.warnings).toEqual([]);
  expect(manifest).toMatchObject({ counts: { media: 3, linkedAssets: 1, files: 3 } });
  expect(product).toMatchObject({
    title: "台灯",
    linkedAssets: [{ id: "bulb" }],
    media: [
      { path: names[0], role: "main_image", assetId: "lamp-0001", source: "package", checksum: { bytes: 4 } },
      { path: names[1], role: "detail_image", assetId: "bulb", usageRights: "mine", source: "linked_asset" },
      { path: "https://shop.example/far.png" },
    ],
  });
});

test("the first picture is the main one, also behind a model, and a drawing is a picture, too", async () => {
  const { db, DIRS, exportAndRead } = await startExport();
  const files = ["lamp.stl", "text.svg", "photo.png"].map((name) => ({ name, localName: name, downloaded: true }));
  db.prepare("UPDATE models SET files = ? WHERE id = 'lamp-0001'").run(JSON.stringify(files));
  for (const name of ["lamp.stl", "text.svg"]) putFile(join(DIRS.downloads, "lamp", name), name);
  const { product } = await exportAndRead();
  const roles = (product.media as { role: string }[]).map(({ role }) => role);
  // The model counts as a document and the drawing as a gallery image; the photo becomes the main
  // image although it is third. The bulb's picture keeps the role that the properties give it.
  expect(roles.slice(0, 4)).toEqual(["document", "gallery_image", "main_image", "detail_image"]);

  const media = [{ name: "text.svg", kind: "image", role: "main_image" }];
  // This replaces the properties whole. The drawing, now declared the main image, displaces the
  // photo, and the bulb's picture loses its declared role and falls back to gallery_image. The
  // picture on the web is gone, too, which leaves four media.
  db.prepare("UPDATE models SET properties_json = ? WHERE id = 'lamp-0001'").run(JSON.stringify({ media }));
  expect((await exportAndRead()).product.media).toMatchObject([
    { kind: "3d_model" },
    { kind: "image", role: "main_image" },
    { kind: "image", role: "gallery_image" },
    { kind: "image", role: "gallery_image" },
  ]);
});

test("the digests of a package are those of its content, also when a file goes away meanwhile", async () => {
  const library = await startExport();
  const pack = await exportProductPack(library, requireProduct(library.db, "lamp-0001"));
  // The file goes away after exportProductPack has resolved, but before the test reads the stream:
  // its entry must come out nonetheless and match its digest.
  rmSync(join(library.DIRS.downloads, "bulb/photo.png"));
  const archive = openArchive(await buffer(pack));
  const read = (name: string) => archive.find(name)!.read(1e6);
  const lines = read("checksums.sha256").toString().trimEnd().split("\n");
  // The two checksum files come last and aren't listed, so slice(0, -2) leaves them out. A line is
  // 64 hex digits, two spaces and the name; comparing from character 64 on therefore sorts by name
  // and not by digest.
  expect(lines).toEqual(
    archive.entries
      .slice(0, -2)
      .map(({ name }) => `${createHash("sha256").update(read(name)).digest("hex")}  ${name}`)
      .sort((a, b) => a.slice(64).localeCompare(b.slice(64))),
  );
  expect(archive.entries.map(({ name }) => name).slice(2)).toEqual([
    "manifest.json",
    "product.json",
    "provenance.json",
    "source/extracted.json",
    "exports/.keep",
    "checksums.sha256",
    "checksums.json",
  ]);
});

test("a package can be read again, however much a file in it shrinks", async () => {
  const { DIRS, exportAndRead } = await startExport();
  // Zeros compress to almost nothing, and a reader with a limit on that ratio would refuse them;
  // the package must still pass its own reader.
  putFile(join(DIRS.downloads, "lamp/photo.png"), Buffer.alloc(17 * 1024 ** 2));
  expect((await exportAndRead()).names).toHaveLength(2);
});

test("models that were indexed in place belong to the package, and archives do once", async () => {
  const { db, DIRS, link, preflight, exportAndRead } = await startExport();
  const source = createTestFolder();
  const archive = putFile(join(source, "parts.zip"), "archive");
  putFile(join(source, "sub/shade.stl"), "shade");
  // Such files have no copy in the downloads: the asset's folder and the relativePath lead to
  // them.
  const inPlace = { localName: null, downloaded: false };
  addAsset(db, {
    id: "shade",
    folder: source,
    storageMode: "index",
    files: [{ ...inPlace, name: "shade.stl", relativePath: "sub/shade.stl" }],
  });
  // Two members of one archive: the package gets the archive instead of the members, and once per
  // asset.
  const members = (path: string) => ["a", "b"].map((name) => ({ name, archivePath: `${path}::${name}` }));
  addAsset(db, { id: "parts", folder: source, storageMode: "index", files: members(archive) });
  const copy = putFile(join(DIRS.downloads, "copy/copy.zip"), "copied archive");
  const copied = members(copy).map((member) => ({ ...member, downloaded: true }));
  const own = { name: "copy.zip", localName: "copy.zip", downloaded: true, originalArchive: true };
  addAsset(db, { id: "copy", folder: "copy", files: [own, ...copied] });
  addAsset(db, { id: "copy of old", folder: "copy", files: copied });
  for (const id of ["shade", "parts", "copy", "copy of old"]) link(id);

  // One photo each from the lamp and the bulb, then one file from each of the four new assets: 1 +
  // 1 + 4 = 6.
  expect(await preflight()).toMatchObject({ ready: true, declaredFileCount: 6 });
  // The last two assets share one copy.zip, and each packs it for itself, hence copy_2.zip.
  expect((await exportAndRead()).names.slice(2).map((name) => basename(name))).toEqual([
    "shade.stl",
    "parts.zip",
    "copy.zip",
    "copy_2.zip",
  ]);
});

test("an incomplete product stays, and says what is missing", async () => {
  const { db, DIRS, address, link, preflight } = await startExport();
  rmSync(join(DIRS.downloads, "bulb/photo.png"));
  addAsset(db, { id: "trashed", deleted: true });
  // This address leads out of the library, so the file is reported as missing even where it
  // exists.
  const outside = [{ name: "x", archivePath: "/etc/passwd::x", downloaded: true }];
  addAsset(db, { id: "thief", name: "Thief", files: outside });
  link("trashed");
  link("thief");
  // For an asset in the trash, a general name and null stand where the others have their own name
  // and file.
  const missing = [
    {
      relation: "linked_asset",
      assetId: "bulb",
      assetName: "bulb",
      fileName: "photo.png",
      reason: "source_missing",
    },
    {
      relation: "linked_asset",
      assetId: "trashed",
      assetName: "Linked asset",
      fileName: null,
      reason: "asset_missing",
    },
    { relation: "linked_asset", assetId: "thief", assetName: "Thief", fileName: "passwd", reason: "source_missing" },
  ];
  // Only the lamp's own photo is left to add up, 4 bytes, while linkedAssetCount includes the
  // asset in the trash.
  expect(await preflight()).toMatchObject({ ready: false, missing, linkedAssetCount: 3, totalBytes: 4 });
  // The export is refused as a whole, with the same list as in the preflight, rather than sent
  // without the missing files.
  const refusal = await fetch(address + EXPORT, { method: "POST" });
  expect(refusal.status).toBe(409);
  expect(await refusal.json()).toMatchObject({ code: "PRODUCTPACK_ATTACHMENTS_MISSING", missing });
});
