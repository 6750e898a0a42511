import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { createLibraryFolder } from "../../../testing/folders.ts";
import { findFreePort } from "../../../testing/free-port.ts";
import { killAtRandomMoments } from "../../../testing/kill-harness.ts";
import { libraryOptions } from "../../../testing/library.ts";
import { openOutsideWorld } from "../../../testing/outside-world.ts";
import { zip } from "../../../testing/samples.ts";
import { type ModelRow, rowToModel } from "../../db/asset-record.ts";
import { openLibrary } from "../../db/library.ts";

const PIECES = 10;
const CONTENT = "a piece of a model\n".repeat(PIECES);

const START = `
  console.log = console.warn = () => {};
  const { startServer } = await import("./dist/server/server.js");
  const [, dataDir, port] = process.argv;
  const encryption = { isEncryptionAvailable: () => true, encryptString: Buffer.from, decryptString: String };
  const { address, stop } = await startServer({ port: Number(port), dataDir, noAutoOpen: "1", encryption });
  const ask = async (path, body) => {
    const headers = { "Content-Type": "application/json" };
    return (await fetch(address + path, { method: "POST", headers, body: JSON.stringify(body) })).json();
  };
`;
const START_AND_END = `${START}
  await stop();
  process.exit();
`;
/** Each site gives one model after the other. */
const GRAB_FOR_EVER = `${START}
  await ask("/api/platform-auth", { printables: "k", thingiverse: "k", mmf: "k", sketchfab: "k" });
  await ask("/api/auth/login", { email: "a@example.com", password: "p" });
  console.info("started");
  const grabFrom = async (path, wantedOf) => {
    for (;;) {
      const { success, error } = await ask(path, wantedOf(process.pid + "" + Math.floor(Math.random() * 1e9)));
      if (!success) console.info("failed " + path + " " + error);
    }
  };
  for (const site of ["printables", "thingiverse", "mmf", "sketchfab"]) {
    grabFrom("/api/" + site + "/grab", (id) => ({ id, title: "Dragon" }));
  }
  grabFrom("/api/mw/grab", (id) => ({ url: "https://makerworld.com/models/" + id }));
`;

test("a server that ends in the middle of a grab leaves whole models, and nothing else", async () => {
  const outside = await openOutsideWorld();
  const files = outside.host("files.example");
  files.get("/model.stl", async (_req, res) => {
    for (const piece of CONTENT.match(/.+\n/g)!) {
      res.write(piece);
      await wait(10);
    }
    res.end();
  });
  const listed = [1, 2].map((id) => ({ id, name: "part.stl", download_url: "https://files.example/model.stl" }));
  const printables = outside.host("api.printables.com");
  const print = { name: "Dragon", stls: [{ id: 1, name: "part.stl" }], downloadPacks: [{ id: 9 }] };
  printables.post("/graphql/", (_req, res) => void res.json({ data: { print } }));
  printables.post("/api/v1/download-packs/9/", (_req, res) => void res.end(zip({ "part.stl": CONTENT })));
  const thingiverse = outside.host("api.thingiverse.com");
  thingiverse.get("/things/:id/files", (_req, res) => void res.json(listed));
  outside.host("www.myminifactory.com").get("/api/v2/objects/:id", (_req, res) => void res.json({ files: listed }));
  const sketchfab = outside.host("api.sketchfab.com");
  sketchfab.get("/v3/models/:id/download", (_req, res) => void res.json({ obj: { url: listed[0]!.download_url } }));
  const bambu = outside.host("api.bambulab.com");
  bambu.post("/v1/user-service/user/login", (_req, res) => void res.json({ accessToken: "t" }));
  bambu.get("/v1/design-service/design/:id", (_req, res) => void res.json({ instances: [{ id: 1 }] }));
  bambu.get("/v1/iot-service/api/user/profile/1", (_req, res) => void res.json({ url: listed[0]!.download_url }));

  const { dataDir, dirs } = createLibraryFolder();
  const args = [dataDir, String(await findFreePort())];
  await killAtRandomMoments({
    script: GRAB_FOR_EVER,
    args,
    longestMs: 3000,
    async check({ output }) {
      expect(output).not.toMatch(/^failed/m);
      execFileSync(process.execPath, ["--eval", START_AND_END, "--", ...args]);
      const db = await openLibrary(libraryOptions(dataDir));
      const assets = db
        .prepare<[], ModelRow>("SELECT * FROM models")
        .all()
        .map((row) => rowToModel(row));
      db.close();
      const known = assets.flatMap(({ folder, files }) => files.map(({ localName }) => join(folder!, localName!)));
      for (const path of known) expect(readFileSync(join(dirs.downloads, path), "utf8"), path).toBe(CONTENT);
      const there = readdirSync(dirs.downloads, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile() && !/^cover\./.test(entry.name))
        .map((entry) => join(entry.parentPath, entry.name).slice(dirs.downloads.length + 1));
      expect(there.sort()).toEqual(known.sort());
      expect(readdirSync(dirs.downloads).length - 1).toBeLessThanOrEqual(assets.length);
    },
  });
}, 600_000);
