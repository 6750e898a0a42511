import { spawn, spawnSync } from "node:child_process";
import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from "node:crypto";
import { once } from "node:events";
import { text } from "node:stream/consumers";
import { environmentForOutsidePrograms } from "../../../server/core/outside-programs.ts";
import type { OsEncryption } from "../../../server/core/secret-store.ts";

const CIPHER = "aes-256-gcm";
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** What all our keys in the keyring have in common. */
const OUR_KEYS = ["application", "plivora"];
/** The start may have to wait for it. A keyring needs less than half a second. */
const LONGEST_SEARCH_MS = 5000;
/** Time to type a password, or to think of one for a new keyring. */
const LONGEST_QUESTION_MS = 60_000;

const keyringStaysClosed = () => new Error("The system's keyring wasn't opened, so the credential can't be stored.");
const noKeyFits = () => new Error("It was encrypted with a key that isn't at hand.");

/**
 * Encrypts with a random key that lies in the user's keyring, which the program secret-tool reaches. Null where there is
 * no keyring. The user is asked nothing before the first text is encrypted: only then a locked keyring is opened, or a
 * key made.
 */
export async function openKeyringEncryption(): Promise<OsEncryption | null> {
  const found = await searchKeyring().catch(() => null);
  if (found === null) return null;
  let keys = keysIn(found);
  return { isEncryptionAvailable: () => true, encryptString, decryptString };

  function encryptString(text: string): Buffer {
    if (keys.length === 0) keys = unlockKeys();
    return encrypt(text, keys[0]!);
  }

  function decryptString(encrypted: Buffer): string {
    for (const key of keys) {
      try {
        return decrypt(encrypted, key);
      } catch {
        // Another key's.
      }
    }
    throw noKeyFits();
  }
}

/** Never asks the user, unlike a look-up of one key. */
async function searchKeyring(): Promise<string> {
  const search = spawn("secret-tool", ["search", "--all", ...OUR_KEYS], {
    env: environmentForOutsidePrograms(),
    stdio: ["ignore", "pipe", "ignore"],
    timeout: LONGEST_SEARCH_MS,
  });
  const [[exitCode], found] = await Promise.all([once(search, "close"), text(search.stdout)]);
  if (exitCode !== 0) throw new Error("No keyring answers.");
  return found;
}

/** Opens a locked keyring, and makes the first key. The user may be asked for a password. */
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

function encrypt(text: string, key: Buffer): Buffer {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, key, nonce);
  const content = [cipher.update(text, "utf8"), cipher.final()];
  return Buffer.concat([nonce, cipher.getAuthTag(), ...content]);
}

function decrypt(encrypted: Buffer, key: Buffer): string {
  const [nonce, tag] = [encrypted.subarray(0, NONCE_BYTES), encrypted.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES)];
  const decipher = createDecipheriv(CIPHER, key, nonce, { authTagLength: TAG_BYTES }).setAuthTag(tag);
  return decipher.update(encrypted.subarray(NONCE_BYTES + TAG_BYTES), undefined, "utf8") + decipher.final("utf8");
}
