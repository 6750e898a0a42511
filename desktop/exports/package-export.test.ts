import { randomUUID } from "node:crypto";
import { readdirSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import { inspectProductPackFile } from "../../server/products/package/package-reader.ts";
import { registerProductExportRoutes } from "../../server/routes/products/product-export.ts";
import { openAssetLibrary } from "../../testing/asset-library.ts";
import { addAsset } from "../../testing/assets.ts";
import { openTestDesktop } from "../../testing/desktop.ts";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { serveRoutes } from "../../testing/served-app.ts";
import { createLocalApi } from "../imports/local-api.ts";
import { setupExportIPC } from "./export-channels.ts";
import { settleOnDisk } from "./settled-export.ts";

/** A lamp with a picture, and the desktop that can export it. `onProgress` gets each record. */
async function openPackageExporter(
  onProgress: (record: { runId: string; copiedBytes: number }) => unknown = () => {},
  settle = settleOnDisk,
) {
  const library = openAssetLibrary();
  const picture = { name: "photo.png", localName: "photo.png", downloaded: true };
  addAsset(library.db, { id: "lamp", name: "Lamp", assetType: "product", folder: "lamp", files: [picture] });
  const file = putFile(join(library.DIRS.downloads, "lamp/photo.png"), "picture");
  const address = await serveRoutes((app) => registerProductExportRoutes(app, library));
  const desk = await openTestDesktop(createLocalApi({ port: Number(new URL(address).port), writeToken: "" }));
  setupExportIPC(desk.context, settle);
  const chosen = createTestFolder();
  desk.answers.open = () => [chosen];
  desk.page.send = (_channel, record) => void onProgress(record as never);
  return { ...desk, file, chosen, exportLamp };

  async function exportLamp() {
    const { capabilityId } = (await desk.call("choose-export-directory")) as { capabilityId: string };
    const request = { format: "productpack", productId: "lamp" };
    const preflight = await desk.call("preflight-export-to-computer", { capabilityId, request });
    const receipt = await desk.call("start-export-to-computer", { runId: randomUUID(), capabilityId, request });
    return { preflight, receipt };
  }
}

test("a product leaves as one package, which takes nobody's name", async () => {
  const takeName = ({ copiedBytes }: { copiedBytes: number }) => {
    if (copiedBytes > 0) putFile(join(chosen, "Lamp.productpack"), "mine");
  };
  const { chosen, exportLamp } = await openPackageExporter(takeName, async (staging) => {
    expect((await inspectProductPackFile(staging)).assets, "whole before it gets its name").toHaveLength(1);
    expect(readdirSync(chosen).sort()).toEqual([basename(staging), "Lamp.productpack"].sort());
  });
  const { preflight, receipt } = await exportLamp();
  expect(preflight).toMatchObject({ ready: true, insufficientSpace: false, totalFiles: 1, totalBytes: 7 });
  const destination = join(chosen, "Lamp (2).productpack");
  expect(receipt).toMatchObject({ status: "completed", exportedFiles: 1, destination, sourceTotalBytes: 7 });
  expect((await inspectProductPackFile(destination)).assets).toHaveLength(1);
  expect(readdirSync(chosen).sort()).toEqual(["Lamp (2).productpack", "Lamp.productpack"]);
});

test("a folder inside the library is refused before the export begins", async () => {
  const { answers, context, exportLamp } = await openPackageExporter();
  answers.open = () => [context.folders.downloads];
  const refusal = { errorCode: "destination_inside_library" };
  expect(await exportLamp()).toMatchObject({ preflight: { ready: false, ...refusal }, receipt: refusal });
});

test("a package that can't be finished leaves nothing", async () => {
  const { call, chosen, file, exportLamp } = await openPackageExporter(({ runId }) =>
    call("cancel-export-to-computer", runId),
  );
  expect((await exportLamp()).receipt).toMatchObject({ status: "cancelled", destination: null });
  rmSync(file);
  const { preflight, receipt } = await exportLamp();
  expect(preflight).toMatchObject({ ready: false, missing: [{ fileName: "photo.png" }] });
  expect(receipt).toMatchObject({ status: "failed", errorCode: "productpack_attachments_missing" });
  expect(readdirSync(chosen)).toEqual([]);
});
