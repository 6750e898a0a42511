/*
 * Checks which writes reach the audit table and in what form their values are kept there. Each
 * recorded write goes into a library that the helper opens for it, and the row is read back by the
 * answered id. The table of values pairs an input with its stored form, one test per pair.
 */
import { expect, test, vi } from "vitest";
import { openTestLibrary } from "../../testing/library.ts";
import { createPluginAssetAudit, type PluginAssetWrite } from "./asset-write-audit.ts";

const actor = { type: "plugin", id: "printer" };

/**
 * The case is spread after the usual plug-in actor and may replace it. A write that isn't recorded
 * answers null, which equals no id in SQL, so the row is undefined.
 */
function record(write: PluginAssetWrite) {
  const db = openTestLibrary();
  const id = createPluginAssetAudit(db)({ actor, ...write });
  return db.prepare<[string | null], Record<string, string>>("SELECT * FROM plugin_asset_audit WHERE id = ?").get(id);
}

test("only writes of plug-ins are recorded", () => {
  expect(record({ actor: { type: "user", id: "local" } })).toBeUndefined();
  expect(record({ actor: null })).toBeUndefined();
  expect(record({ resourceId: 5, startedAt: 12, error: "x".repeat(5000) })).toMatchObject({
    plugin_id: "printer",
    operation: "WRITE",
    resource: "models",
    resource_id: "5",
    status: "succeeded",
    started_at: 12,
    before_json: "null",
    error_message: "x".repeat(2000),
  });
});

const circular: Record<string, unknown> = { name: "a" };
circular.self = circular;
const shared = { x: 1 };
const STORED: [what: string, value: unknown, stored: unknown][] = [
  [
    "secrets at any depth",
    { apiKey: "k", list: [{ "X-Auth-Token": "t", cookies: ["c"] }], name: "a" },
    { apiKey: "[redacted]", list: [{ "X-Auth-Token": "[redacted]", cookies: "[redacted]" }], name: "a" },
  ],
  ["a circle", circular, { name: "a", self: "[circular]" }],
  ["one record in two places", [shared, shared], [shared, shared]],
  ["a long list", Array(120).fill(1), [...Array(50).fill(1), "[70 more items]"]],
  ["a long text", "x".repeat(1001), `${"x".repeat(1000)}…`],
  [
    "a deep record",
    { a: { b: { c: { d: { e: {}, text: "kept" } } } } },
    { a: { b: { c: { d: { e: "[depth-limited]", text: "kept" } } } } },
  ],
];
for (const [what, value, stored] of STORED) {
  test(`${what} is stored in a bounded form without secrets`, () => {
    expect(JSON.parse(record({ after: value })!.after_json!)).toEqual(stored);
  });
}

// 40 entries of 900 characters stay under the limits for lists and texts shown above, yet make
// 36,000 characters together, so only the limit on the whole JSON can cut them.
test("what is still too large keeps its beginning only", () => {
  const stored = JSON.parse(record({ after: Array(40).fill("ä".repeat(900)) })!.after_json!);
  expect(stored).toMatchObject({ truncated: true });
  expect(stored.preview).toHaveLength(15_000);
});

test("an audit row that can't be written fails no write", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const db = openTestLibrary();
  // SQLite now refuses the insert, which makes the recorder take its failure path.
  db.pragma("query_only = ON");
  expect(createPluginAssetAudit(db)({ actor })).toBeNull();
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});
