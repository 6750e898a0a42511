import { readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../testing/asset-library.ts";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { binaryStl, png, threeMf, zip } from "../../testing/samples.ts";
import { createFolderImportJobs } from "../imports/folder/folder-import-jobs.ts";
import { createImportRetryRegistry } from "../imports/import-retry-registry.ts";
import { createImportRunStore } from "../imports/import-run-store.ts";
import { registerImportJobRoutes } from "./import-jobs.ts";
import { registerImportRunRoutes } from "./import-runs.ts";
import { registerMixedImportRoutes } from "./mixed-import.ts";
import { registerScanAndImportRoute } from "./scan-and-import.ts";

const IMPORT = "POST /api/scan-and-import";

async function startImports() {
  const library = openAssetLibrary();
  const importRunStore = createImportRunStore(library.db);
  const context = {
    ...library,
    importRunStore,
    importRetryRegistry: createImportRetryRegistry(),
    folderImportJobs: createFolderImportJobs(),
  };
  const ask = await serveToCaller((app) => {
    registerImportRunRoutes(app, context);
    registerMixedImportRoutes(app, context);
    registerImportJobRoutes(app, context);
    registerScanAndImportRoute(app, context);
  });
  const folder = createTestFolder();
  const put = (name: string, content?: string | Uint8Array) => putFile(join(folder, name), content);
  return { ...context, ask, folder, put, importFolder, waitForEnd };

  async function importFolder(more: object = {}) {
    const { status, body } = await ask(IMPORT, { folderPath: folder, confirmed: true, ...more });
    expect(status).toBe(200);
    return waitForEnd(body.jobId);
  }

  function waitForEnd(jobId: string) {
    return vi.waitFor(async () => {
      const { body } = await ask(`GET /api/jobs/${jobId}`);
      expect(["done", "cancelled", "failed"]).toContain(body.status);
      return body;
    });
  }
}

test("try", async () => {
  const { db, folder, put, importFolder, DIRS, events, importRunStore } = await startImports();
  put("a.stl", binaryStl());
  put("b.stl", binaryStl());
  put("Dragon_1234567/part one.stl", "x");
  put("Dragon_1234567/cover.PNG", png());
  put(
    "Dragon_1234567/box.3mf",
    threeMf({ metadata: { Author: "Ann", Keywords: "a;b、c" }, members: { "Metadata/plate_1.png": png() } }),
  );
  put("pack.zip", zip({ "x.stl": binaryStl(), "preview.jpg": "yy" }));
  put("x.unknown");
  const job = await importFolder();
  console.log(JSON.stringify(job, null, 1));
  console.log(
    db.prepare("SELECT * FROM models").all(),
    db.prepare("SELECT * FROM model_files").all(),
    readdirSync(DIRS.downloads, { recursive: true }),
    readdirSync(DIRS.covers),
  );
  console.log(JSON.stringify(events), importRunStore.get(job.planId));
});
