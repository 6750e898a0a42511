import { randomBytes } from "node:crypto";
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { measureFreeSpace } from "../files/free-space.ts";

/** Lies beside the library: it needs room to delete something, too. */
const SPARE_FILE = "spare-room";
const SPARE_BYTES = 8 * 1024 * 1024;
const PLENTY_BYTES = 4 * SPARE_BYTES;

/** Gives up the spare room when the disk is full. To be called before what must work all the same. */
export async function useSpareRoom(databasePath: string): Promise<void> {
  const free = await measureFreeSpace(dirname(databasePath));
  if (free !== null && free < SPARE_BYTES) rmSync(join(dirname(databasePath), SPARE_FILE), { force: true });
}

/** Sets room aside for the next time, where there is plenty. */
export async function keepSpareRoom(databasePath: string): Promise<void> {
  const path = join(dirname(databasePath), SPARE_FILE);
  if (existsSync(path) || ((await measureFreeSpace(dirname(databasePath))) ?? 0) < PLENTY_BYTES) return;
  try {
    writeFileSync(path, randomBytes(SPARE_BYTES)); // some file systems keep zeros without taking room for them
  } catch {
    rmSync(path, { force: true });
  }
}
