import type { OsEncryption } from "../../../../server/core/secret-store.ts";
import { openKeyEncryption } from "./key-encryption.ts";
import { keychain } from "./keychain.ts";
import { keyring } from "./keyring.ts";
import { openWindowsEncryption } from "./windows-encryption.ts";

/** Encryption that only this user can undo, as the system offers it. Null where it doesn't. */
export function openKeyringEncryption(): Promise<OsEncryption | null> {
  if (process.platform === "win32") return openWindowsEncryption();
  return openKeyEncryption(process.platform === "darwin" ? keychain : keyring);
}
