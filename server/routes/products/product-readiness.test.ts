import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { registerProductPackChannel } from "../../products/productpack-registry.ts";
import { registerProductReadinessRoutes } from "./product-readiness.ts";

/** A lamp without a price for any of its 113 variants, which makes 120 errors, and a bulb that belongs to it. */
async function startReadiness() {
  const library = openAssetLibrary();
  const variants = Array.from({ length: 113 }, (_, index) => ({ sku: `${index}` }));
  addAsset(library.db, { id: "lamp", assetType: "image", source: "productpack", properties: { variants } });
  addAsset(library.db, { id: "bulb" });
  library.db.exec(`
    UPDATE models SET name = '' WHERE id = 'lamp';
    INSERT INTO asset_edges (source_asset_id, target_asset_id, relation) VALUES ('lamp', 'bulb', 'product_asset')
  `);
  const ask = await serveToCaller((app) => registerProductReadinessRoutes(app, library));
  const askIssues = (cursor: string, query = "") =>
    ask(`GET /api/product-pack/lamp/readiness/issues?cursor=${encodeURIComponent(cursor)}${query}`);
  return { ...library, ask, askIssues };
}

test("a long list of issues comes page by page, each once", async () => {
  const { ask, askIssues } = await startReadiness();
  const { body } = await ask("GET /api/product-pack/lamp/readiness?platform=Generic");
  const [result] = body.platforms;
  expect(result).toMatchObject({ platform: "generic", snapshot: body.snapshot, issueCounts: { error: 120 } });
  expect(result.issueCursors).toMatchObject({ warning: expect.any(String), suggestion: expect.any(String) });
  const second = (await askIssues(result.issueCursors.error, "&limit=abc")).body;
  const third = (await askIssues(second.nextCursor, "&limit=500")).body;
  expect(third).toMatchObject({ assetId: "lamp", platform: "generic", level: "error", total: 120, nextCursor: null });
  const fields = [result.errors, second.items, third.items].flat().map(({ field }) => field);
  expect([second.items.length, new Set(fields).size]).toEqual([50, 120]);
});

test("a cursor is good for one state of the product, and for no other caller's text", async () => {
  const { db, ask, askIssues } = await startReadiness();
  const read = async () => (await ask("GET /api/product-pack/lamp/readiness?platform=generic")).body;
  const changes = [
    () => db.exec("UPDATE models SET version = version + 1 WHERE id = 'lamp'"),
    () => db.exec("UPDATE models SET version = version + 1 WHERE id = 'bulb'"),
    () => db.exec("UPDATE models SET deleted = 1 WHERE id = 'bulb'"),
    () => registerProductPackChannel("new-shop", () => ({}) as never)(),
  ];
  for (const change of changes) {
    const { issueCursors } = (await read()).platforms[0];
    expect((await askIssues(issueCursors.error)).status).toBe(200);
    change();
    const refusal = await askIssues(issueCursors.error);
    expect(refusal).toMatchObject({ status: 409, body: { code: "READINESS_SNAPSHOT_CHANGED" } });
    expect(refusal.body.snapshot).toBe((await read()).snapshot);
  }
  const cursor: string = (await read()).platforms[0].issueCursors.error;
  for (const forged of ["", "x", `x${cursor}`, `${cursor}.x`]) {
    expect(await askIssues(forged)).toMatchObject({ status: 400, body: { code: "READINESS_CURSOR_INVALID" } });
  }
  expect((await askIssues(cursor, "&platform=etsy")).status).toBe(409);
});

test("an unchanged product isn't checked again, and all channels are answered when none is named", async () => {
  const { ask } = await startReadiness();
  const read = async (query = "") => (await ask(`GET /api/product-pack/lamp/readiness${query}`)).body;
  const [first, second] = [await read("?platform=etsy"), await read("?platform=etsy")];
  expect(second.platforms).toEqual(first.platforms);
  expect((await read()).platforms.length).toBeGreaterThanOrEqual(8);
});

test("only products that are there have a readiness", async () => {
  const { ask } = await startReadiness();
  expect(await ask("GET /api/product-pack/gone/readiness")).toMatchObject({
    status: 404,
    body: { error: "Product package not found." },
  });
  expect(await ask("GET /api/product-pack/bulb/readiness")).toMatchObject({
    status: 400,
    body: { error: "Asset is not a product package." },
  });
});
