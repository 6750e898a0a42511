import { spawn, spawnSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { text } from "node:stream/consumers";
import { environmentForOutsidePrograms } from "../../../../server/core/outside-programs.ts";
import { KEY_BYTES, type KeyStore, keyringStaysClosed, LONGEST_QUESTION_MS } from "./key-encryption.ts";

/** The user's keychain on a Mac, which the program `security` reaches. */
export const keychain: KeyStore = { findKeys, unlockKeys };

const OUR_KEY = ["-s", "Plivora", "-a", "plivora"];
const READ_KEY = ["find-generic-password", ...OUR_KEY, "-w"];

/** What `security` ends with: the last digits of the system's own codes. */
const NOT_FOUND = 44;
/** A question wasn't allowed, got a wrong password, or was closed. */
const STAYS_LOCKED: readonly unknown[] = [36, 51, 128];

/**
 * Mostly without a question: the keychain is opened by the user's login. If it is locked, the system asks by itself, and the
 * start leaves time for the answer.
 */
async function findKeys(): Promise<Buffer[]> {
  const search = spawn("security", READ_KEY, {
    env: environmentForOutsidePrograms(),
    stdio: ["ignore", "pipe", "ignore"],
    timeout: LONGEST_QUESTION_MS,
  });
  const [[exitCode, signal], found] = await Promise.all([once(search, "close"), text(search.stdout)]);
  if (exitCode === 0) return [readKey(found)];
  if (exitCode === NOT_FOUND || STAYS_LOCKED.includes(exitCode) || signal) return [];
  throw new Error("No keychain answers.");
}

function unlockKeys(): Buffer[] {
  let { status, stdout } = askKeychain(READ_KEY);
  if (status === NOT_FOUND) {
    storeNewKey();
    ({ status, stdout } = askKeychain(READ_KEY));
  }
  if (status !== 0) throw keyringStaysClosed();
  return [readKey(stdout)];
}

/**
 * Everybody can see the arguments of a program, so this command goes to its input. Nothing in it needs quotes. It never
 * replaces a key: of two programs that make one at the same time, the second finds that of the first.
 */
function storeNewKey(): void {
  const key = randomBytes(KEY_BYTES).toString("base64");
  askKeychain(["-i"], `${["add-generic-password", ...OUR_KEY, "-w", key].join(" ")}\n`);
}

/** The whole program waits for the answer. */
function askKeychain(args: string[], input = "") {
  const options = { env: environmentForOutsidePrograms(), input, timeout: LONGEST_QUESTION_MS };
  return spawnSync("security", args, { ...options, encoding: "utf8" });
}

function readKey(found: string): Buffer {
  const key = Buffer.from(found.trim(), "base64");
  if (key.length !== KEY_BYTES) throw keyringStaysClosed();
  return key;
}
