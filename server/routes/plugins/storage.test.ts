/*
 * Tests the storage routes through requests made as a plug-in, as another plug-in and as the user.
 * They cover plain values, the shared size limit and secrets, which go to the secret store instead
 * of the `plugin_storage` table. Where a limit would take much data or many requests to reach, the
 * test fills the store directly and sends only the deciding requests.
 */
import { expect, test } from "vitest";
import { openPluginProgram } from "../../../testing/plugin-program.ts";
import { storeSecureValue } from "../../plugins/secure-storage.ts";
import { registerPluginStorageRoutes } from "./storage.ts";

const PERMISSIONS = ["storage:read", "storage:write"];

test("a plug-in keeps values of any kind under any key, for itself alone", async () => {
  const { ask, runPlugin } = await openPluginProgram(registerPluginStorageRoutes);
  const askAsPlugin = await runPlugin({ id: "tidier", permissions: PERMISSIONS });
  const other = await runPlugin({ id: "other", permissions: PERMISSIONS });
  // A body with `value` is unwrapped, even when that is null; any other body is stored whole. The
  // past `expiresAt` doesn't keep the value from being read.
  const stored: [key: string, body: object, value: unknown][] = [
    ["plain", { value: 5, expiresAt: "2020-01-01" }, 5],
    ["null", { value: null }, null],
    ["whole", { a: [1] }, { a: [1] }],
    ["a/b//c%2Fd", { value: "path" }, "path"],
    ["__proto__", { value: 1 }, 1],
  ];
  for (const [key, body, value] of stored) {
    expect((await askAsPlugin(`PUT /api/plugin-storage/tidier/${key}`, body)).body).toEqual({ ok: true });
    expect((await askAsPlugin(`GET /api/plugin-storage/tidier/${key}`)).body).toEqual({ value });
  }
  const { body: all } = await askAsPlugin("GET /api/plugin-storage/tidier");
  // Keys come back decoded, so `%2F` has become a slash, and the double slash is kept. `__proto__`
  // must arrive as an ordinary key of the object.
  expect(Object.keys(all).sort()).toEqual(["__proto__", "a/b//c/d", "null", "plain", "whole"]);
  await askAsPlugin("DELETE /api/plugin-storage/tidier/plain");
  expect(await askAsPlugin("GET /api/plugin-storage/tidier/plain")).toMatchObject({ status: 404 });

  const refusal = { status: 403, body: { error: "Plugin storage is only available to its owning plugin." } };
  expect(await other("GET /api/plugin-storage/tidier")).toMatchObject(refusal);
  // The user is refused too, not only other plug-ins.
  expect(await ask("GET /api/plugin-storage/tidier")).toMatchObject(refusal);
});

test("a plug-in's values share 100 MB, and a full store takes no more", async () => {
  const { db, ask, runPlugin } = await openPluginProgram(registerPluginStorageRoutes);
  const askAsPlugin = await runPlugin({ id: "tidier", permissions: PERMISSIONS });
  const maxBytes = 100 * 1024 * 1024;
  // The row only claims its size: the limit goes by `byteSize`, so no 100 MB have to be written.
  // Five bytes stay free.
  db.prepare("INSERT INTO plugin_storage (pluginId, key, value, byteSize) VALUES ('tidier', 'large', '0', ?)").run(
    maxBytes - 5,
  );
  const put = async (value: string) => (await askAsPlugin("PUT /api/plugin-storage/tidier/a", { value })).status;
  expect(await put("äb")).toBe(200); // five bytes, with the quotation marks
  // Six bytes with the quotation marks, one more than fits. "abc" then takes five and replaces the
  // old value under the same key, whose bytes no longer count, so the store is exactly full.
  expect(await put("abcd")).toBe(413);
  expect(await put("abc")).toBe(200);
  const quotas = [{ pluginId: "tidier", items: 2, bytes: maxBytes }];
  expect((await ask("GET /api/plugin-storage-quota")).body).toEqual({ quotas, maxBytes });
});

test("secrets stay out of the library, and none can be kept that a removal wouldn't find", async () => {
  const { db, secretStore, runPlugin } = await openPluginProgram(registerPluginStorageRoutes);
  const askAsPlugin = await runPlugin({ id: "tidier", permissions: PERMISSIONS });
  const secret = (method: string, key: string, body?: object) =>
    askAsPlugin(`${method} /api/plugin-storage/tidier/secure/${key}`, body);
  expect((await secret("PUT", "my%2Fkey", { value: "hidden" })).body).toEqual({ ok: true });
  expect((await secret("GET", "my%2Fkey")).body).toEqual({ value: "hidden" });
  // The slash of the key is encoded in the secret's name, and the value is kept as JSON, hence the
  // inner quotation marks.
  expect(secretStore.getSecret("plugin.tidier.storage.my%2Fkey")).toBe('"hidden"');
  expect(JSON.stringify(db.prepare("SELECT * FROM plugin_storage").all())).not.toContain("hidden");
  expect((await askAsPlugin("GET /api/plugin-storage/tidier")).body).toEqual({});
  // The reserved key can be neither read nor written through the plain routes.
  expect((await askAsPlugin("GET /api/plugin-storage/tidier/__secure_keys__")).status).toBe(404);
  expect((await askAsPlugin("PUT /api/plugin-storage/tidier/__secure_keys__", { value: [] })).status).toBe(400);

  // The large value has 65,535 characters and two quotation marks, 65,537 bytes in all and one
  // over 64 KB.
  const refusals: [key: string, body: object, status: number, error: string][] = [
    ["k".repeat(241), { value: 1 }, 503, "Invalid secure storage key."],
    ["large", { value: "x".repeat(65_535) }, 413, "Secure storage item exceeds 64 KB."],
    ["empty", {}, 503, "Credential value must be a non-empty string."],
  ];
  for (const [key, body, status, error] of refusals) {
    expect(await secret("PUT", key, body)).toMatchObject({ status, body: { error } });
  }
  // Adds 255 secrets to the one stored above, which makes 256 and fills the store. A new key is
  // then refused, but an existing one can still be overwritten, and a deletion makes room again.
  for (let index = 1; index < 256; index++) storeSecureValue({ db, secretStore }, "tidier", `key-${index}`, index);
  expect(await secret("PUT", "one-more", { value: 1 })).toMatchObject({ status: 413 });
  expect((await secret("PUT", "key-1", { value: "new" })).status).toBe(200);
  expect((await secret("DELETE", "key-1")).status).toBe(200);
  expect((await secret("PUT", "one-more", { value: 1 })).status).toBe(200);
  expect((await secret("GET", "key-1")).status).toBe(404);
});
