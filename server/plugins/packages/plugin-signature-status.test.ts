import { appendFileSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { createSigningKey, writePlugin } from "../../../testing/plugin-package.ts";
import { createSignatureReader } from "./plugin-signature-status.ts";

test("a plug-in that was changed after its installation shows it", () => {
  const { trustedKeys, ...key } = createSigningKey();
  const readPluginSignature = createSignatureReader(trustedKeys);
  const dir = writePlugin(createTestFolder(), { key });
  const status = () => readPluginSignature({ source: "user", dir });
  expect(status()).toMatchObject({ signatureStatus: "signed-trusted", signatureKeyId: "test-key" });
  const original = readFileSync(join(dir, "main.js"));
  appendFileSync(join(dir, "main.js"), " ");
  expect(status()).toEqual({
    signatureStatus: "invalid",
    signatureKeyId: null,
    packageFingerprint: null,
    signatureError: "Plugin package file hashes do not match its signature.",
  });
  writeFileSync(join(dir, "main.js"), original);
  expect(status().signatureStatus).toBe("signed-trusted");
  putFile(join(dir, "lib/more.js"));
  expect(status().signatureStatus).toBe("invalid");
  const unsigned = { source: "user", dir: writePlugin(createTestFolder()) } as const;
  expect(readPluginSignature(unsigned).signatureStatus).toBe("unsigned");
});
