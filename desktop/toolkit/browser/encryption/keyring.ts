import { spawn, spawnSync } from "node:child_process";
import { randomBytes, randomUUID } from "node:crypto";
import { once } from "node:events";
import { text } from "node:stream/consumers";
import { environmentForOutsidePrograms } from "../../../../server/core/outside-programs.ts";
import { KEY_BYTES, type KeyStore, keyringStaysClosed, LONGEST_QUESTION_MS } from "./key-encryption.ts";

/** The user's keyring on Linux, which the program secret-tool reaches. */
export const keyring: KeyStore = { findKeys, unlockKeys };

/** What all our keys in the keyring have in common. */
const OUR_KEYS = ["application", "plivora"];
/** The start may have to wait for it. A keyring needs less than half a second. */
const LONGEST_SEARCH_MS = 5000;

/** Never asks the user, unlike a look-up of one key. */
async function findKeys(): Promise<Buffer[]> {
  const search = spawn("secret-tool", ["search", "--all", ...OUR_KEYS], {
    env: environmentForOutsidePrograms(),
    stdio: ["ignore", "pipe", "ignore"],
    timeout: LONGEST_SEARCH_MS,
  });
  const [[exitCode], found] = await Promise.all([once(search, "close"), text(search.stdout)]);
  if (exitCode !== 0) throw new Error("No keyring answers.");
  return keysIn(found);
}

function unlockKeys(): Buffer[] {
  const search = ["search", "--all", "--unlock", ...OUR_KEYS];
  let found = askKeyring(search);
  if (!found) {
    storeNewKey();
    found = askKeyring(search);
  }
  const keys = keysIn(found);
  if (keys.length === 0) throw keyringStaysClosed();
  return keys;
}

/**
 * Each key has a name of its own, since a new one takes the place of another with the same name: some keyrings don't tell
 * what they hold while they are locked, and everything encrypted with the key that they hid would be lost.
 */
function storeNewKey(): void {
  const key = randomBytes(KEY_BYTES).toString("base64");
  askKeyring(["store", "--label=Plivora", ...OUR_KEYS, "key", randomUUID()], key);
}

/** The whole program waits for the answer. */
function askKeyring(args: string[], input = ""): string {
  const options = { env: environmentForOutsidePrograms(), input, timeout: LONGEST_QUESTION_MS };
  const { status, stdout } = spawnSync("secret-tool", args, { ...options, encoding: "utf8" });
  if (status !== 0) throw keyringStaysClosed();
  return stdout;
}

/** A locked key is listed without its secret. */
function keysIn(found: string): Buffer[] {
  return [...found.matchAll(/^secret = (.+)$/gm)].map(([, secret]) => Buffer.from(secret!, "base64"));
}
