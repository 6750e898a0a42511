import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { OsEncryption } from "../../../../server/core/secret-store.ts";

/** Where the system keeps our keys for the user. */
export interface KeyStore {
  /** The keys that can be had at the start, if possible without a question. Fails where there is no such place. */
  findKeys(): Promise<Buffer[]>;
  /**
   * Opens what is locked, and makes the first key; answers at least one. The user may be asked for a password, and the
   * whole program waits.
   */
  unlockKeys(): Buffer[];
}

const CIPHER = "aes-256-gcm";
export const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Time to type a password, or to think of one for a new keyring. */
export const LONGEST_QUESTION_MS = 60_000;

export const keyringStaysClosed = () =>
  new Error("The system's keyring wasn't opened, so the credential can't be stored.");
const noKeyFits = () => new Error("It was encrypted with a key that isn't at hand.");

/**
 * Encrypts with a random key that lies there. The user is asked nothing before the first text is encrypted: only then a
 * locked keyring is opened, or a key made.
 */
export async function openKeyEncryption({ findKeys, unlockKeys }: KeyStore): Promise<OsEncryption | null> {
  const found = await findKeys().catch(() => null);
  if (found === null) return null;
  let keys = found;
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
