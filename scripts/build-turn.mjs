// Lets one start at a time install and build in a folder, and tells whether a program runs from there: each would take the
// other's files away.
import { createHash } from "node:crypto";
import { once } from "node:events";
import { lstatSync, renameSync, rmSync } from "node:fs";
import { connect, createServer } from "node:net";
import { setTimeout } from "node:timers/promises";
import { inOurLanguage } from "./in-our-language.mjs";

/** How soon a program is noted in the place of one that was still ending when it started. */
const TAKEOVER_MS = 1000;

/**
 * Whoever has the turn listens where all starts of this folder look for it, and falls silent however it ends. Closing what
 * this returns gives the turn away.
 */
export async function takeBuildTurn() {
  const turn = createListener();
  for (let hasSaid = false; !(await listenAlone(turn, addressFor("build"))); hasSaid = true) {
    if (!hasSaid) {
      console.log(
        inOurLanguage(
          "Plivora is being installed by another start; this one goes on after it. If the other one hangs, close its window.",
          "另一次启动正在安装 Plivora，完成后将继续本次启动。如果它没有响应，请关闭它的窗口。",
        ),
      );
    }
    await setTimeout(500);
  }
  return turn;
}

/** Tells later starts, as long as this process lasts, that it runs from this folder. Of several, one does until it ends. */
export async function noteRunningProgram() {
  const program = createListener();
  process.once("exit", () => program.close()); // leaves no file behind
  await noteUnlessNoted();

  async function noteUnlessNoted() {
    if (await listenAlone(program, addressFor("program"))) return;
    // Where that fails, it only goes unnoted.
    setTimeout(TAKEOVER_MS, undefined, { ref: false })
      .then(noteUnlessNoted)
      .catch(() => {});
  }
}

export async function isProgramRunning() {
  const address = addressFor("program");
  return !isOfOthers(address) && (await call(address)) === "answered";
}

const createListener = () => createServer((caller) => caller.destroy()).unref();

function addressFor(/** @type {string} */ purpose) {
  const isWindows = process.platform === "win32";
  const folder = isWindows ? process.cwd().toLowerCase() : process.cwd(); // Windows tells it as it was typed
  const owner = createHash("sha256").update(`${process.getuid?.()} ${folder}`).digest("hex").slice(0, 16);
  const name = `plivora-${purpose}-${owner}`;
  // not `tmpdir()`, which may be too long for a socket
  return isWindows ? `\\\\.\\pipe\\${name}` : `/tmp/${name}`;
}

/** False when another process listens there. */
async function listenAlone(/** @type {import("node:net").Server} */ listener, /** @type {string} */ address) {
  while (await isTaken(listener, address)) {
    if (isOfOthers(address)) return true; // goes without, or it would wait for them for ever
    if ((await call(address)) !== "ECONNREFUSED") return false;
    await clearAway(address);
  }
  return true;
}

/** Where nothing can listen, a start goes without. */
const isTaken = (/** @type {import("node:net").Server} */ listener, /** @type {string} */ address) =>
  once(listener.listen(address), "listening").then(
    () => false,
    ({ code }) => code === "EADDRINUSE",
  );

/** All accounts may write to that folder, and the names there can be guessed. Windows numbers nobody. */
function isOfOthers(/** @type {string} */ address) {
  const ownId = process.getuid?.();
  return ownId !== undefined && (lstatSync(address, { throwIfNoEntry: false })?.uid ?? ownId) !== ownId;
}

/** "answered", or the code of the error: "ECONNREFUSED" where a killed process has left its address. */
async function call(/** @type {string} */ address) {
  const caller = connect(address);
  const answer = await once(caller, "connect").then(
    () => "answered",
    (error) => error.code,
  );
  caller.destroy();
  return answer;
}

/** Removes what a killed start has left. Another start may just have done so and listen there now: then it gets it back. */
async function clearAway(/** @type {string} */ address) {
  const aside = `${address}.${process.pid}`;
  try {
    renameSync(address, aside);
    if ((await call(aside)) === "ECONNREFUSED") rmSync(aside);
    else renameSync(aside, address);
  } catch (error) {
    if (/** @type {NodeJS.ErrnoException} */ (error).code !== "ENOENT") throw error; // another start was faster
  }
}
