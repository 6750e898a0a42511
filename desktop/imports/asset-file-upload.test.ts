import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { registerModelFileRoutes } from "../../server/routes/assets/model-files.ts";
import { openAssetLibrary } from "../../testing/asset-library.ts";
import { addAsset } from "../../testing/assets.ts";
import { openTestDesktop } from "../../testing/desktop.ts";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { serveRoutes } from "../../testing/served-app.ts";
import { setupAssetFileUpload } from "./asset-file-upload.ts";
import { createLocalApi } from "./local-api.ts";

test("a file that the user has chosen goes to its asset as it is, under its own name", async () => {
  const library = openAssetLibrary();
  addAsset(library.db, { id: "a" });
  const address = await serveRoutes((app) => registerModelFileRoutes(app, library));
  const { context, call } = await openTestDesktop(
    createLocalApi({ port: Number(new URL(address).port), writeToken: "" }),
  );
  setupAssetFileUpload(context);
  const name = "头 100% & more.stl";
  const path = putFile(join(createTestFolder(), name), "solid");
  expect(await call("upload-asset-file", "a", { path, name })).toMatchObject({ success: true, size: 5 });
  const [file] = library.getModelById("a")!.files;
  expect(file).toMatchObject({ name, size: 5 });
  expect(readFileSync(join(library.DIRS.downloads, file!.localName!), "utf8")).toBe("solid");
  await expect(call("upload-asset-file", "gone", { path, name })).rejects.toThrow("Model not found");
  await expect(call("upload-asset-file", "a", { path: `${path}.gone`, name })).rejects.toThrow("ENOENT");
});
