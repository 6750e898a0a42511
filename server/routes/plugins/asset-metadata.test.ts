import { expect, test } from "vitest";
import { addAsset } from "../../../testing/assets.ts";
import { openPluginProgram } from "../../../testing/plugin-program.ts";
import { registerPluginAssetMetadataRoutes } from "./asset-metadata.ts";

async function openLibrarian() {
  const program = await openPluginProgram(registerPluginAssetMetadataRoutes);
  const permissions = ["models:read", "models:write"];
  const askAsPlugin = await program.runPlugin({ id: "librarian", permissions });
  addAsset(program.db, { id: "dragon" });
  const metadata = (request: string, body?: object) => {
    const [method, path] = request.split(" ");
    return askAsPlugin(`${method} /api/plugin-assets/librarian/dragon/metadata${path}`, body);
  };
  return { ...program, askAsPlugin, metadata };
}

test("a plug-in keeps what it knows of an asset, and every change is recorded", async () => {
  const { db, metadata } = await openLibrarian();
  const place = { pluginId: "librarian", assetId: "dragon", namespace: "print", key: "speed" };
  const updatedAt = expect.any(Number);
  expect((await metadata("PUT /print/speed", { value: 50 })).body).toEqual({
    ok: true,
    ...place,
    value: 50,
    updatedAt,
  });
  const { createdAt } = (await metadata("GET /print/speed")).body;
  await metadata("PUT /print/speed", { value: { mm: 60 } });
  const stored = { value: { mm: 60 }, createdAt, updatedAt };
  expect((await metadata("GET /print/speed")).body).toEqual({ ...place, ...stored });
  const { key, ...group } = place;
  expect((await metadata("GET ?namespace=print")).body).toEqual({ ...group, items: [{ key, ...stored }] });
  expect((await metadata("GET ")).body).toMatchObject({ namespace: "default", items: [] });
  expect((await metadata("DELETE /print/speed")).body).toEqual({ ok: true, ...place });

  const rows = db
    .prepare("SELECT operation, before_json, after_json FROM plugin_asset_audit ORDER BY rowid")
    .raw()
    .all();
  const entry = (value: unknown) => JSON.stringify({ namespace: "print", key: "speed", value });
  expect(rows).toEqual([
    ["SET_PLUGIN_METADATA", "null", entry(50)],
    ["SET_PLUGIN_METADATA", entry(50), entry({ mm: 60 })],
    ["DELETE_PLUGIN_METADATA", entry({ mm: 60 }), "null"],
  ]);
});

test("what can't be kept is refused", async () => {
  const { metadata, askAsPlugin } = await openLibrarian();
  const refusals: [request: string, body: object | undefined, status: number, error: string][] = [
    ["GET /-a/b", undefined, 400, "Invalid metadata namespace."],
    [`GET /a/${"b".repeat(65)}`, undefined, 400, "Invalid metadata key."],
    ["GET /a/b", undefined, 404, "Metadata not found."],
    ["PUT /a/b", { value: "x".repeat(262_143) }, 413, "Metadata value exceeds 256 KiB."],
    ["PUT /a/b", {}, 403, "Metadata value is required."],
  ];
  for (const [request, body, status, error] of refusals) {
    expect([request, await metadata(request, body)]).toMatchObject([request, { status, body: { error } }]);
  }
  expect(await askAsPlugin("GET /api/plugin-assets/librarian/none/metadata")).toMatchObject({
    status: 404,
    body: { error: "Model not found." },
  });
  expect(await askAsPlugin("GET /api/plugin-assets/other/dragon/metadata")).toMatchObject({
    status: 403,
    body: { error: "Plugins may only access metadata in their own namespace." },
  });
});
