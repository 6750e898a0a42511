/*
 * Runs a real server in a child process that installs and removes plug-ins without end, kills it
 * at random moments, and then looks at what is left on disk and in the database. The data folder
 * is made once and handed to each round, so later rounds start from what earlier kills left
 * behind. Each check first finishes the interrupted changes, then verifies the folders, and last
 * adds a database row whose count shows that stored data survived.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { afterUse } from "../../../testing/after-use.ts";
import { setEnvironment } from "../../../testing/environment.ts";
import { createTestFolder } from "../../../testing/folders.ts";
import { findFreePort } from "../../../testing/free-port.ts";
import { killAtRandomMoments } from "../../../testing/kill-harness.ts";
import { libraryOptions } from "../../../testing/library.ts";
import { createSigningKey, writePluginZip } from "../../../testing/plugin-package.ts";
import { openLibrary } from "../../db/library.ts";
import { verifyPluginDirectory } from "../packages/plugin-signing.ts";
import { userPluginRoot } from "../plugin-discovery.ts";
import { finishPluginChanges } from "./installer-folders.ts";

/** Replaces one version of a plug-in with the other for ever, and installs and removes another one in between. */
const INSTALL_FOR_EVER = `
  import { writeSync } from "node:fs";

  console.log = () => {};
  const { startServer } = await import("./dist/server/server.js");
  const [, dataDir, port, other, ...versions] = process.argv;
  const { address } = await startServer({ port: Number(port), dataDir, noAutoOpen: "1" });
  const ask = async (method, path, body) => {
    const headers = { "Content-Type": "application/json" };
    const response = await fetch(address + path, { method, headers, body: JSON.stringify(body) });
    if (!response.ok) throw new Error(await response.text());
  };
  const install = (sourcePath) => ask("POST", "/api/plugins/install", { sourcePath });
  await install(versions[1]);
  writeSync(1, "started\\n");
  for (;;) {
    for (const path of [...versions, other]) await install(path);
    await ask("DELETE", "/api/plugins/other");
  }
`;

test("after a kill, the next start has the old version of a plug-in or the new one, whole", async () => {
  const { trustedKeys, environment, ...key } = createSigningKey();
  afterUse(setEnvironment(environment));
  const log = vi.spyOn(console, "log").mockReturnValue();
  onTestFinished(() => log.mockRestore());
  const dataDir = createTestFolder();
  const root = userPluginRoot(dataDir);
  // 40 files of 100,000 bytes make 4,000,000 bytes for each unpacked package, so checking and
  // copying one takes a while.
  const files = Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`lib/${index}.js`, "x".repeat(100_000)]));
  const pack = (manifest: object) => writePluginZip(join(createTestFolder(), "a.zip"), { manifest, files, key });
  // The script installs the second one, 2.0.0, before its loop starts with 1.0.0, so the first
  // pass already replaces another version.
  const versions = ["1.0.0", "2.0.0"].map((version) => pack({ version }));
  await killAtRandomMoments({
    script: INSTALL_FOR_EVER,
    args: [dataDir, String(await findFreePort()), pack({ id: "other" }), ...versions],
    longestMs: 1000,
    async check({ round, wasKilled }) {
      expect(wasKilled).toBe(true);
      finishPluginChanges(root); // the next start does so, too
      // This has to come after the changes were finished: a backup or a work folder still lying
      // here would be one name too many.
      const left = readdirSync(root);
      // The wanted plug-in is there in either case, while the other one comes and goes within the
      // loop.
      expect(["tidier", "other,tidier"]).toContain(left.sort().join());
      for (const name of left) expect(verifyPluginDirectory(join(root, name), { trustedKeys }).trusted).toBe(true);
      const db = await openLibrary(libraryOptions(dataDir));
      db.prepare("INSERT INTO plugin_storage (pluginId, key, value) VALUES ('tidier', ?, '1')").run(`round ${round}`);
      // Each round adds one row under its own key: in round 3 the rows of rounds 1, 2 and 3 must
      // be there, which makes 3. Fewer would mean that an installation or a kill had lost stored
      // data.
      const kept = db.prepare("SELECT count(*) FROM plugin_storage WHERE pluginId = 'tidier'").pluck().get();
      db.close();
      expect(kept).toBe(round);
    },
  });
}, 600_000);
