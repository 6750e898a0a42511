/*
 * Kills a server in the midst of imports and checks what the disk and the database hold
 * afterwards. The child script imports one package again and again, by base64 and by upload
 * ticket, with "keep_both" so that no import is answered with an existing product. The test then
 * opens the same library itself, clears up as a start does, and compares rows, folders and file
 * contents. The data folder is kept between the checks, so products add up.
 */
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createLibraryFolder } from "../../../testing/folders.ts";
import { findFreePort } from "../../../testing/free-port.ts";
import { killAtRandomMoments } from "../../../testing/kill-harness.ts";
import { libraryOptions } from "../../../testing/library.ts";
import { putPackage } from "../../../testing/product-package.ts";
import { readAssetDetail } from "../../assets/asset-detail.ts";
import { removeUnfinishedAssets } from "../../assets/unfinished-assets.ts";
import { openLibrary } from "../../db/library.ts";
import { removeStagedPackages } from "./package-staging.ts";

/** Imports one package for ever, three at a time and both ways. */
const IMPORT_FOR_EVER = `
  import { readFileSync, writeSync } from "node:fs";

  console.log = () => {};
  const { startServer } = await import("./dist/server/server.js");
  const [, dataDir, port, packagePath] = process.argv;
  const { address } = await startServer({ port: Number(port), dataDir, noAutoOpen: "1" });
  const pack = readFileSync(packagePath);
  const duplicateDecisions = { "productpack:package": "keep_both" };
  const ask = async (path, type, body) => {
    const headers = { "Content-Type": type };
    const response = await fetch(address + "/api/product-pack/" + path, { method: "POST", headers, body });
    if (response.status !== 201) throw new Error(await response.text());
    return response.json();
  };
  const sendJson = (path, body) => ask(path, "application/json", JSON.stringify({ ...body, duplicateDecisions }));
  const ways = [
    () => sendJson("import", { data: pack.toString("base64") }),
    async () => sendJson("import-ticket", await ask("upload", "application/octet-stream", pack)),
  ];
  await ways[0]();
  writeSync(1, "started\\n");
  await Promise.all([0, 1, 1].map(async (way) => { for (;;) await ways[way](); }));
`;

test("after a kill, the next start has whole products, and nothing of those that weren't", async () => {
  const { dataDir, dirs } = createLibraryFolder();
  // Silences this process only; the child script replaces its own console.log.
  const log = vi.spyOn(console, "log").mockReturnValue();
  onTestFinished(() => log.mockRestore());
  const names = Array.from({ length: 20 }, (_, index) => `${index}.txt`);
  // Each file repeats its own name, so mixed-up contents would show in the digest. "0.txt" gives
  // 250,000 bytes and "10.txt" 300,000, about 5.5 MB for all twenty.
  const files = Object.fromEntries(names.map((name) => [`assets/documents/${name}`, name.repeat(50_000)]));
  let before = 0;
  await killAtRandomMoments({
    script: IMPORT_FOR_EVER,
    args: [dataDir, String(await findFreePort()), putPackage({ files })],
    longestMs: 1000,
    async check({ wasKilled }) {
      expect(wasKilled).toBe(true);
      const db = await openLibrary(libraryOptions(dataDir));
      // The next start does so, too.
      removeUnfinishedAssets({ db, DIRS: dirs });
      // Has to come before the check below that no staging folder is left.
      removeStagedPackages(dataDir);
      const ids = db.prepare<[], string>("SELECT id FROM models").pluck().all();
      const products = ids.map((id) => readAssetDetail(db, id)!);
      // All that the checks need has been read by now, so a failed expectation leaves no open
      // database behind.
      db.close();

      // The script completes one import before it writes "started", so there must be more products
      // than at the last check.
      expect(products.length).toBeGreaterThan(before);
      before = products.length;
      const folders = readdirSync(dirs.downloads).filter((name) => name !== ".unfinished");
      // Compares both ways: a folder without a row fails as well as a row without a folder. Both
      // lists are sorted, as their orders have nothing to do with each other.
      expect(folders.sort()).toEqual(products.map(({ folder }) => folder).sort());
      expect(existsSync(join(dataDir, "import-staging/productpack"))).toBe(false);
      for (const product of products) {
        // Finds missing files and left-over ones alike.
        expect(readdirSync(join(dirs.downloads, product.folder!)).sort()).toEqual(names.toSorted());
        for (const { localName, checksum } of product.files) {
          const content = readFileSync(join(dirs.downloads, product.folder!, localName!));
          // Digests the bytes on disk, so a file that was cut short fails even though its name is
          // there.
          expect(createHash("sha256").update(content).digest("hex")).toBe(checksum!.sha256);
        }
      }
    },
  });
}, 600_000);
