import { appendFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder } from "../../testing/folders.ts";
import { createSigningKey, writePlugin } from "../../testing/plugin-package.ts";
import { currentPluginSignature } from "./plugin-signature-status.ts";

test("a plug-in that was changed after its installation shows it", () => {
  const { trustedKeys, ...key } = createSigningKey();
  const dir = writePlugin(createTestFolder(), { key });
  const stored = { signatureKeyId: "stored", packageFingerprint: "stored" };
  const status = () => currentPluginSignature({ source: "user", dir }, stored, trustedKeys);
  expect(status()).toMatchObject({ signatureStatus: "signed-trusted", signatureKeyId: "test-key" });
  appendFileSync(join(dir, "main.js"), " ");
  expect(status()).toEqual({
    ...stored,
    signatureStatus: "invalid",
    signatureError: "Plugin package file hashes do not match its signature.",
  });
  const unsigned = { source: "user", dir: writePlugin(createTestFolder()) } as const;
  expect(currentPluginSignature(unsigned, stored, trustedKeys).signatureStatus).toBe("unsigned");
});
