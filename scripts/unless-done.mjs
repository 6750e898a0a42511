// Remembers, in a file beside its result, for what a long work was done last.
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";

/** @param {string} file @param {() => string} key @param {() => Promise<unknown>} work */
export async function unlessDone(file, key, work) {
  if (readKey(file) === key()) return;
  await rm(file, { force: true }); // first, so that work which is cut off is done again
  await work();
  writeFileSync(file, key());
}

export const readKey = (/** @type {string} */ file) => (existsSync(file) ? readFileSync(file, "utf8") : "");
