import { randomUUID } from "node:crypto";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { removeWhenFree } from "./held-files.ts";

/**
 * As `temporaryPath` names them, and `untilFree` for a moment. A download that goes there has an ending of its own until it
 * is whole.
 */
const TEMPORARY_NAME = /^\.[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\.part(\.part)?$/i;

/** A hidden path in a folder, for a file that gets its name when it is whole. */
export function temporaryPath(folder: string): string {
  return join(folder, `.${randomUUID()}.part`);
}

/** Removes what the end of the previous process has left of such files. Due before this one writes any. */
export function removeTemporaryFiles(folder: string): void {
  const names = readdirSync(folder).filter((name) => TEMPORARY_NAME.test(name));
  for (const name of names) removeWhenFree(join(folder, name));
}
