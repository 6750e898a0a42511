// How long others wait for the library view while somebody purges assets, or has a large library repaired.
// Needs Linux. Run after a build: [ASSETS=100000] node bench/library-repairs.mjs
import { tmpdir } from "node:os";
import { setTimeout as wait } from "node:timers/promises";
import { createSampleLibrary } from "./sample-library.mjs";
import { ask, PORT, print, watch, withServer } from "./watched-server.mjs";

const assets = Number(process.env.ASSETS) || 100_000;
/** In this time the server looks through the whole library. */
const AFTER_START_MS = 20_000;

const WORK = {
  "nothing else": () => wait(3000),
  "purging an asset": async () => remove(`/api/trash/${trashed[0].id}`),
  "purging 100 assets": () => ask("/api/batch", { action: "purge", ids: trashed.slice(1, 101).map(({ id }) => id) }),
  "emptying the trash": () => remove("/api/trash"),
  "adding missing rows": () => ask("/api/admin/reconcile", {}),
  "correcting asset types": () => ask("/api/admin/fix-asset-types", {}),
  "a rebuild from the sidecars": () => ask("/api/rebuild-index", {}),
};

let trashed = [];
const fill = (dataDir) => createSampleLibrary(dataDir, { assets });
const measure = async ({ pid }) => {
  await wait(AFTER_START_MS);
  trashed = await ask("/api/trash");
  console.log(`${assets} assets, ${trashed.length} in the trash`);
  for (const [what, work] of Object.entries(WORK)) print(`during ${what}`, await watch(pid, work()));
};
await withServer(tmpdir(), measure, fill);

async function remove(path) {
  const answer = await fetch(`http://127.0.0.1:${PORT}${path}`, { method: "DELETE" });
  if (!answer.ok) throw new Error(`${path} answers ${answer.status}`);
}
