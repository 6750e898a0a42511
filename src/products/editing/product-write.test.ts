import { beforeEach, expect, test, vi } from "vitest";
import { writeProduct } from "./product-write.ts";

/** The product as the server has it. */
let stored: { version: number; properties: { updatedAt: string; price?: number } };
const known = { id: "lamp", version: 1, updatedAt: "2026-01-01" };

beforeEach(() => {
  stored = { version: 1, properties: { updatedAt: known.updatedAt } };
  vi.stubGlobal("fetch", async (path: string, { body = "{}" }: RequestInit = {}) => {
    if (path.endsWith("export-resolve")) return Response.json({ models: [] });
    if (path.startsWith("/api/models/")) return Response.json({ id: "lamp", name: "Lamp", ...stored });
    const { expectedVersion, metadata } = JSON.parse(String(body));
    if (expectedVersion !== stored.version) {
      return Response.json({ error: "Changed", code: "PRODUCTPACK_VERSION_CONFLICT" }, { status: 409 });
    }
    if (metadata.price === -1) return Response.json({ ok: true, result: { ok: false, error: "Asset not found" } });
    stored = { version: stored.version + 1, properties: { updatedAt: "now", ...metadata } };
    return Response.json({ ok: true, result: { ok: true, version: stored.version } });
  });
});

test("a rating raises the version, and the next save goes through", async () => {
  stored.version = 4;
  expect(await writeProduct(known, { metadata: { price: 2 } })).toEqual({ outcome: "done", version: 5 });
  expect(stored.properties.price).toBe(2);
});

test("what another editor has saved isn't overwritten", async () => {
  stored = { version: 2, properties: { updatedAt: "2026-01-02", price: 9 } };
  expect(await writeProduct(known, { metadata: { price: 2 } })).toEqual({ outcome: "outdated" });
  expect(stored.properties.price).toBe(9);
});

test("a tool that refuses has saved nothing", async () => {
  const answer = await writeProduct(known, { metadata: { price: -1 } });
  expect(answer).toMatchObject({ outcome: "failed", reason: "Asset not found" });
});
