// Lets one start at a time install and build in a folder: two would take each other's files away.
import { createHash } from "node:crypto";
import { once } from "node:events";
import { renameSync, rmSync } from "node:fs";
import { connect, createServer } from "node:net";
import { setTimeout } from "node:timers/promises";
import { inOurLanguage } from "./in-our-language.mjs";

/**
 * Whoever has the turn listens where all starts of this folder look for it, and falls silent however it ends. Closing what
 * this returns gives the turn away.
 */
export async function takeBuildTurn() {
  const owner = `${process.getuid?.()} ${process.cwd()}`;
  const name = `plivora-${createHash("sha256").update(owner).digest("hex").slice(0, 16)}`;
  // not `tmpdir()`, which may be too long for a socket
  const address = process.platform === "win32" ? `\\\\.\\pipe\\${name}` : `/tmp/${name}`;
  const turn = createServer((caller) => caller.destroy()).unref();
  for (let hasSaid = false; await isTaken(turn, address); ) {
    if (await isSilent(address)) {
      await clearAway(address);
      continue;
    }
    if (!hasSaid) {
      console.log(
        inOurLanguage(
          "Plivora is being installed by another start; this one goes on after it. If the other one hangs, close its window.",
          "另一次启动正在安装 Plivora，完成后将继续本次启动。如果它没有响应，请关闭它的窗口。",
        ),
      );
      hasSaid = true;
    }
    await setTimeout(500);
  }
  return turn;
}

/** Where nothing can listen, a start goes without a turn. */
const isTaken = (/** @type {import("node:net").Server} */ turn, /** @type {string} */ address) =>
  once(turn.listen(address), "listening").then(
    () => false,
    ({ code }) => code === "EADDRINUSE",
  );

async function isSilent(/** @type {string} */ address) {
  const caller = connect(address);
  const code = await once(caller, "connect").then(
    () => "",
    (error) => error.code,
  );
  caller.destroy();
  return code === "ECONNREFUSED";
}

/** Removes what a killed start has left. Another start may just have done so and listen there now: then it gets it back. */
async function clearAway(/** @type {string} */ address) {
  const aside = `${address}.${process.pid}`;
  try {
    renameSync(address, aside);
    if (await isSilent(aside)) rmSync(aside);
    else renameSync(aside, address);
  } catch (error) {
    if (/** @type {NodeJS.ErrnoException} */ (error).code !== "ENOENT") throw error; // another start was faster
  }
}
