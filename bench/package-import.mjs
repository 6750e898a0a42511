// How long the import of a product's package of 1 GB takes, beside `unzip` and `sha256sum` of the same package; how much
// memory the server needs for it, and how fast it answers others meanwhile. Needs Linux.
// Run after a build: node bench/package-import.mjs
import { execFileSync } from "node:child_process";
import { createHash, randomFillSync } from "node:crypto";
import { createWriteStream, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { setTimeout as wait } from "node:timers/promises";
import { ZipFile } from "yazl";
import { createLocalApi } from "../dist/desktop/imports/local-api.js";
import { createMesh, PORT, print, timeOf, watch, withServer } from "./watched-server.mjs";

const MEGABYTE = 1e6;
const MESHES = 20;
const PICTURES = 80;

const folder = mkdtempSync(join(tmpdir(), "plivora-bench-"));
try {
  const path = join(folder, "lamp.productpack");
  await createPackage(path);
  const unzipMs = await timeOf(() => execFileSync("unzip", ["-q", path, "-d", join(folder, "unpacked")]));
  const hashMs = await timeOf(() =>
    execFileSync("sh", ["-c", 'find "$0" -type f -exec sha256sum {} + > /dev/null', join(folder, "unpacked")]),
  );
  rmSync(join(folder, "unpacked"), { recursive: true });
  await withServer(folder, async ({ pid }) => {
    print("without an import", await watch(pid, wait(5000)));
    let importMs = 0;
    const work = timeOf(() => importPackage(path)).then((ms) => {
      importMs = ms;
    });
    print("during the import", await watch(pid, work));
    console.log(`\n${(statSync(path).size / MEGABYTE).toFixed(0)} MB, unpacked 1 GB`);
    console.log(`unzip: ${unzipMs.toFixed(0)} ms, sha256sum: ${hashMs.toFixed(0)} ms`);
    console.log(`import: ${importMs.toFixed(0)} ms, ${(importMs / (unzipMs + hashMs)).toFixed(2)} times both together`);
  });
} finally {
  rmSync(folder, { recursive: true, force: true });
}

/** Half of it can be compressed, as the meshes and pictures of a real product. */
async function createPackage(path) {
  const mesh = createMesh(30 * MEGABYTE);
  const picture = randomFillSync(Buffer.alloc(5 * MEGABYTE));
  const zip = new ZipFile();
  const files = {};
  const add = (name, content) => {
    zip.addBuffer(content, name);
    files[name] = { sha256: createHash("sha256").update(content).digest("hex") };
  };
  for (let number = 0; number < MESHES; number++) add(`assets/raw/part ${number}.stl`, mesh);
  for (let number = 0; number < PICTURES; number++) add(`assets/images/${number}.png`, picture);
  const format = { schema: "com.plivora.productpack", version: "1.0.0" };
  const metadata = { manifest: format, product: { ...format, title: "Lamp" }, checksums: { files } };
  for (const [name, value] of Object.entries(metadata))
    zip.addBuffer(Buffer.from(JSON.stringify(value)), `${name}.json`);
  zip.end();
  await pipeline(zip.outputStream, createWriteStream(path));
}

/** As the desktop does it: first the file as it is, then the import. */
async function importPackage(path) {
  const { localApiJson, localApiUploadFile } = createLocalApi({ port: PORT, writeToken: "" });
  const { serverTicketId } = await localApiUploadFile("/api/product-pack/upload", path, statSync(path).size);
  await localApiJson("POST", "/api/product-pack/import-ticket", { serverTicketId }, { timeoutMs: 0 });
}
