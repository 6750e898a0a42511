import fs, { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { createTestFolder, putFile, putOldFile } from "../../testing/folders.ts";
import { replaceCalls } from "../../testing/system-calls.ts";
import { createConfigStore, requireFolderSettings } from "./config.ts";
import { createSecretStore, type OsEncryption } from "./secret-store.ts";

/** Turns every byte around, which is enough to see where a text lies in the clear. */
const turnAround = (bytes: Buffer) => Buffer.from(bytes.map((byte) => byte ^ 0xff));
const testEncryption: OsEncryption = {
  isEncryptionAvailable: () => true,
  encryptString: (text) => turnAround(Buffer.from(text)),
  decryptString: (bytes) => turnAround(bytes).toString(),
};

afterEach(() => {
  vi.unstubAllEnvs();
});

function openStores(encryption?: OsEncryption) {
  const dataDir = createTestFolder();
  const configPath = join(dataDir, "config.json");
  const secretStore = createSecretStore({ dataDir, encryption });
  const allText = () => readdirSync(dataDir).map((name) => readFileSync(join(dataDir, name), "utf8"));
  return { dataDir, configPath, secretStore, allText, ...createConfigStore({ configPath, secretStore }) };
}

test("credentials lie encrypted in their own file, whether saved or found in an older settings file", () => {
  const { configPath, dataDir, allText, readConfig, writeConfig } = openStores(testEncryption);
  putFile(configPath, '{ "aiApiKey": "old-key", "lanEnabled": true }');
  expect(readConfig()).toEqual({ aiApiKey: "old-key", lanEnabled: true });
  writeConfig({ ...readConfig(), mcpApiKey: "new-key" });
  expect(readConfig()).toEqual({ aiApiKey: "old-key", mcpApiKey: "new-key", lanEnabled: true });
  expect(JSON.parse(readFileSync(configPath, "utf8"))).toEqual({ lanEnabled: true });
  expect(allText().join()).not.toMatch(/old-key|new-key/);
  if (process.platform === "win32") return;
  for (const path of [configPath, join(dataDir, "secrets.json")]) expect(statSync(path).mode & 0o777).toBe(0o600);
});

test("while the system's keyring stays closed, settings can be saved, but no new credential", () => {
  const encryptString = () => {
    throw new Error("closed");
  };
  const { readConfig, writeConfig } = openStores({ ...testEncryption, encryptString });
  vi.stubEnv("PLIVORA_MCP_API_KEY", "environment-key");
  writeConfig({ ...readConfig(), lanEnabled: true });
  expect(() => writeConfig({ ...readConfig(), lanEnabled: false, aiApiKey: "key" })).toThrow("closed");
  expect(readConfig()).toEqual({ proxy: "", lanEnabled: true, mcpApiKey: "environment-key" });
});

test("an empty credential leaves the stored one, null deletes it", () => {
  const { readConfig, writeConfig } = openStores(testEncryption);
  writeConfig({ mcpApiKey: "key" });
  writeConfig({ mcpApiKey: "" });
  expect(readConfig().mcpApiKey).toBe("key");
  writeConfig({ mcpApiKey: null });
  expect(readConfig()).toEqual({});
});

test("without encryption a credential in the settings file is dropped, and only the environment provides one", () => {
  const { configPath, secretStore, allText, readConfig, writeConfig } = openStores();
  putFile(configPath, '{ "mcpApiKey": "plain-key", "proxy": "http://proxy" }');
  expect(readConfig()).toEqual({ proxy: "http://proxy" });
  expect(allText().join()).not.toContain("plain-key");

  vi.stubEnv("PLIVORA_MCP_API_KEY", "environment-key");
  expect(readConfig().mcpApiKey).toBe("environment-key");
  writeConfig({ ...readConfig(), lanEnabled: true });
  expect(readConfig()).toMatchObject({ lanEnabled: true, mcpApiKey: "environment-key" });
  expect(allText().join()).not.toContain("environment-key");
  expect(() => writeConfig({ lanEnabled: false, mcpApiKey: "another" })).toThrow("storage is unavailable");
  expect(readConfig().lanEnabled).toBe(true);
  expect(secretStore.secretStorageInfo()).toEqual({ available: false, provider: "unavailable" });
});

test("settings or secrets that can't be read stay as they are, and are set aside by the next save", () => {
  const { configPath, dataDir, readConfig, writeConfig } = openStores(testEncryption);
  putOldFile(configPath, '{ "lanEnabled": true, ');
  putOldFile(join(dataDir, "secrets.json"), '{ "version": 1, "items": { "aiApiKey"');
  expect(readConfig()).toMatchObject({ proxy: "" });
  expect(readdirSync(dataDir)).toEqual(["config.json", "secrets.json"]);

  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  writeConfig({ proxy: "http://proxy", mcpApiKey: "key" });
  warned.mockRestore();
  expect(readConfig()).toEqual({ proxy: "http://proxy", mcpApiKey: "key" });
  const setAside = readdirSync(dataDir).filter((name) => name.includes(".json.unreadable-"));
  expect(setAside.map((name) => readFileSync(join(dataDir, name), "utf8"))).toEqual([
    '{ "lanEnabled": true, ',
    '{ "version": 1, "items": { "aiApiKey"',
  ]);
});

test("nothing starts or is saved without settings that can't be read and may name the library's folder", () => {
  const { configPath, readConfig, writeConfig } = openStores();
  const start = () => requireFolderSettings(configPath);
  expect(start).not.toThrow();
  for (const harmless of ['{ "downloadsDir": "/models" }', '{ "proxy": ', '{ "downloadsDir": "", }', ""]) {
    putFile(configPath, harmless);
    expect(start).not.toThrow();
  }
  putOldFile(configPath, '{ "downloadsDir": "/models", }');
  expect(start).toThrow("damaged");
  expect(() => writeConfig({ ...readConfig(), proxy: "http://proxy" })).toThrow("damaged");
  const held = () => {
    throw Object.assign(new Error("held"), { code: "EACCES" });
  };
  replaceCalls(fs, { readFileSync: held });
  expect(start).toThrow("EACCES");
});

test("a file that somebody holds for a moment is never written anew without what it has", () => {
  const { configPath, dataDir, secretStore, readConfig, writeConfig } = openStores(testEncryption);
  const settings = { proxy: "http://proxy", lanEnabled: true, mcpApiKey: "key" };
  writeConfig(settings);
  let held = configPath;
  const readFile = fs.readFileSync;
  replaceCalls(fs, {
    readFileSync(path: string, encoding: BufferEncoding) {
      if (path !== held) return readFile(path, encoding);
      held = "";
      throw Object.assign(new Error("held"), { code: "EIO" });
    },
  });
  expect(() => writeConfig({ ...readConfig(), lanEnabled: false })).toThrow("just now");
  held = join(dataDir, "secrets.json");
  expect(() => secretStore.setSecret("other", "value")).toThrow("held");
  expect(readConfig()).toEqual(settings);
});
