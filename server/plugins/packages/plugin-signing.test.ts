import { execFileSync } from "node:child_process";
import { generateKeyPairSync, sign } from "node:crypto";
import { appendFileSync, readFileSync, renameSync, rmSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { afterUse } from "../../../testing/after-use.ts";
import { setEnvironment } from "../../../testing/environment.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { createSigningKey, writePlugin, writePluginZip } from "../../../testing/plugin-package.ts";
import { zip } from "../../../testing/samples.ts";
import { openArchive } from "../../files/archive-reader.ts";
import { createSignatureRecord, verifyPluginDirectory, verifyPluginZipEntries } from "./plugin-signing.ts";
import { canonicalSignaturePayload, type SignatureRecord } from "./signature-record.ts";
import { readTrustedPluginKeys, trustedKeyMapFromJson } from "./trusted-keys.ts";

const key = createSigningKey();
const { trustedKeys } = key;
const FILES = {
  "lib/b.js": "b",
  "lib/A.js": "a",
  "assets/plugin-signature.json": "{}",
  "é.txt": "",
  "e\u0301.txt": "",
};

const signed = (manifest?: object) => writePlugin(createTestFolder(), { manifest, files: FILES, key });
const rewriteSignature = (change: (record: SignatureRecord) => object) => (folder: string) => {
  const path = join(folder, "plugin-signature.json");
  const record = JSON.parse(readFileSync(path, "utf8"));
  writeFileSync(path, JSON.stringify({ ...record, ...change(record) }, null, 2));
};

test("a package is trusted for its signer's key, not for the key's name", () => {
  const folder = signed();
  const verify = (keys: typeof trustedKeys) => verifyPluginDirectory(folder, { trustedKeys: keys });
  const { fingerprint } = verify(trustedKeys);
  expect(verify(trustedKeys)).toMatchObject({ status: "signed-trusted", trusted: true, keyId: "test-key" });
  expect(verify(createSigningKey().trustedKeys)).toMatchObject({ status: "signed-untrusted", trusted: false });
  expect(verify(new Map())).toMatchObject({ status: "signed-untrusted", fingerprint });
  expect(() => verify(new Map([["test-key", "?"]]))).toThrow("Plugin signature publicKey is invalid.");
  expect(verifyPluginDirectory(writePlugin(createTestFolder()))).toMatchObject({
    status: "unsigned",
    fingerprint: null,
    manifest: { id: "tidier" },
  });
});

test("another way to write the same record changes nothing", () => {
  const folder = signed();
  const before = verifyPluginDirectory(folder);
  rewriteSignature(({ files, publicKey }) => ({
    publicKey: ` ${publicKey.replaceAll("=", "")}\n`,
    files: files.toReversed().map(({ path, sha256, bytes }) => ({
      bytes: String(bytes),
      sha256: sha256.toUpperCase(),
      path: path.replaceAll("/", "\\"),
      note: "more",
    })),
  }))(folder);
  expect(verifyPluginDirectory(folder)).toEqual(before);
});

test("signatures hold whatever language the system speaks", () => {
  const { record } = createSignatureRecord({
    ...key,
    pluginId: "tidier",
    version: "1.0.0",
    files: ["ö.js", "z.js", "b.js", "B.js", "ch.js", "h.js", "啊.js", "八.js"].map((path) => ({
      path,
      expandedBytes: 0,
      read: () => Buffer.alloc(0),
    })),
  });
  const paths = record.files.map(({ path }) => path);
  expect(paths).toEqual(["b.js", "B.js", "ch.js", "h.js", "ö.js", "z.js", "八.js", "啊.js"]);
  const module = new URL("../../../dist/server/plugins/packages/package-files.js", import.meta.url).href;
  const script = `import { sortByPath } from "${module}";
    console.log(JSON.stringify(sortByPath(${JSON.stringify(record.files.toReversed())}).map(({ path }) => path)));`;
  for (const language of ["sv_SE", "zh_CN"]) {
    const env = { ...process.env, LC_ALL: `${language}.UTF-8` };
    const sorted = execFileSync(process.execPath, ["--input-type=module", "-e", script], { env, encoding: "utf8" });
    expect([language, JSON.parse(sorted)]).toEqual([language, paths]);
  }
});

/** Signed properly, but by a key that isn't of our kind. */
function signByOtherKey(record: SignatureRecord): object {
  const { publicKey, privateKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  const encoded = publicKey.export({ format: "der", type: "spki" }).toString("base64");
  const payload = canonicalSignaturePayload({ ...record, publicKey: encoded });
  return { publicKey: encoded, signature: sign(null, payload, privateKey).toString("base64") };
}

const HASHES = "Plugin package file hashes do not match its signature.";
const defects: [what: string, spoil: (folder: string) => void, message: string][] = [
  ["a changed file", (folder) => appendFileSync(join(folder, "main.js"), " "), HASHES],
  ["a further file", (folder) => putFile(join(folder, "more.js")), HASHES],
  ["a missing file", (folder) => rmSync(join(folder, "lib/b.js")), HASHES],
  ["a renamed file", (folder) => renameSync(join(folder, "main.js"), join(folder, "other.js")), HASHES],
  [
    "another plug-in's signature",
    rewriteSignature(() => ({ pluginId: "other" })),
    "Plugin signature does not match manifest id/version.",
  ],
  [
    "a signature under another name",
    rewriteSignature(() => ({ keyId: "other" })),
    "Plugin package signature verification failed.",
  ],
  ["a signature of another kind", rewriteSignature(signByOtherKey), "Plugin package signature verification failed."],
  [
    "a path that climbs in its signature",
    rewriteSignature(({ files }) => ({ files: [{ ...files[0], path: "a/../../b" }] })),
    "Plugin package path escapes its root: a/../../b",
  ],
  [
    "a file that is signed twice",
    rewriteSignature(({ files }) => ({ files: [files[0], ...files] })),
    "Duplicate plugin file: ",
  ],
  [
    "more than it may hold",
    rewriteSignature(({ files }) => ({ files: [{ ...files[0], bytes: 128 * 1024 * 1024 + 1 }] })),
    "Plugin package exceeds the 128 MiB limit.",
  ],
  [
    "a huge file",
    (folder) => truncateSync(putFile(join(folder, "huge.js")), 32 * 1024 * 1024 + 1),
    "Plugin file exceeds the 32 MiB limit: huge.js",
  ],
  [
    "a link",
    (folder) => symlinkSync("/", join(folder, "lib/link")),
    "Symlinks are not allowed in plugin packages: link",
  ],
  [
    "a manifest without an id",
    (folder) => writeFileSync(join(folder, "manifest.json"), "{}"),
    "Invalid plugin manifest: manifest.id is invalid",
  ],
  [
    "no manifest",
    (folder) => rmSync(join(folder, "manifest.json")),
    "Signed plugin package must contain manifest.json.",
  ],
];
test.each(defects)("a package with %s is refused", (_what, spoil, message) => {
  const folder = signed();
  spoil(folder);
  expect(() => verifyPluginDirectory(folder, { trustedKeys })).toThrow(message);
});

test("an archive holds its package at the top or in one folder", () => {
  const verify = (archive: string | Uint8Array) =>
    verifyPluginZipEntries(openArchive(archive).entries, { trustedKeys, expectedPluginId: "tidier" });
  const path = writePluginZip(join(createTestFolder(), "a.zip"), { files: FILES, key });
  const whole = {
    status: "signed-trusted",
    files: expect.arrayContaining([expect.objectContaining({ path: "main.js" })]),
  };
  expect(verify(path)).toMatchObject(whole);
  const members = openArchive(path).entries.map(({ name, read }) => [`tidier-1.0/${name}`, read(1e6)]);
  expect(verify(zip(Object.fromEntries(members)))).toMatchObject(whole);
  for (const names of [
    ["a/manifest.json", "b/manifest.json"],
    ["a/manifest.json", "readme.txt"],
    ["a/b/manifest.json"],
  ]) {
    const files = Object.fromEntries(names.map((name) => [name, '{"id":"tidier"}']));
    expect(() => verify(zip(files))).toThrow("Plugin ZIP must contain manifest.json at its root");
  }
  expect(() => verify(zip({ "manifest.json": '{"id":"tidier"}', "../a.js": "" }))).toThrow("escapes its root: ../a.js");
});

test("the environment can have further keys trusted, and a damaged list has none", () => {
  const [, publicKey] = [...trustedKeys][0]!;
  afterUse(setEnvironment(key.environment));
  expect(readTrustedPluginKeys()).toEqual(trustedKeys);
  process.env.PLIVORA_PLUGIN_TRUSTED_KEYS = "{";
  expect(readTrustedPluginKeys().size).toBe(0);
  const keys = { "test-key": publicKey, "bad id": publicKey, number: 5 };
  expect([{ keys }, keys, JSON.stringify({ keys })].map(trustedKeyMapFromJson)).toEqual(Array(3).fill(trustedKeys));
  expect([undefined, "", "[]", { keys: [publicKey] }].map((source) => trustedKeyMapFromJson(source).size)).toEqual([
    0, 0, 0, 0,
  ]);
});
