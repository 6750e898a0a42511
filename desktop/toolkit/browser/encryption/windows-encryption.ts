import type { OsEncryption } from "../../../../server/core/secret-store.ts";

/** A question would stop the whole program. */
const NEVER_ASK = 1;

const notEncrypted = () => new Error("Windows didn't encrypt the credential, so it can't be stored.");
const notDecrypted = () => new Error("It was encrypted for another user, or on another computer.");

/** Encryption by Windows for the user's account: it keeps the key itself, and opens it with the login. */
export async function openWindowsEncryption(): Promise<OsEncryption | null> {
  const convert = await loadFunctions().catch((error) => {
    console.error("[Credentials] Windows' encryption can't be reached:", error.message);
    return null;
  });
  if (!convert) return null;
  return {
    isEncryptionAvailable: () => true,
    encryptString(text) {
      const encrypted = convert("CryptProtectData", Buffer.from(text, "utf8"));
      if (!encrypted) throw notEncrypted();
      return encrypted;
    },
    decryptString(encrypted) {
      const text = convert("CryptUnprotectData", encrypted);
      if (!text) throw notDecrypted();
      return text.toString("utf8");
    },
  };
}

/** Answers null when Windows refuses. */
async function loadFunctions() {
  const { default: koffi } = await import("koffi"); // only here: other systems have no use for it
  const [crypt32, kernel32] = [koffi.load("crypt32.dll"), koffi.load("kernel32.dll")];
  const blob = koffi.struct({ length: "uint32_t", bytes: "void *" });
  const [input, output] = [koffi.pointer(blob), koffi.out(koffi.pointer(blob))];
  const types = [input, "void *", "void *", "void *", "void *", "uint32_t", output];
  const functions = {
    CryptProtectData: crypt32.func("__stdcall", "CryptProtectData", "int", types),
    CryptUnprotectData: crypt32.func("__stdcall", "CryptUnprotectData", "int", types),
  };
  const free = kernel32.func("__stdcall", "LocalFree", "void *", ["void *"]);

  return function convert(name: keyof typeof functions, content: Buffer): Buffer | null {
    const result: { length?: number; bytes?: unknown } = {};
    // Windows wants an address even for an empty text.
    const given = { length: content.length, bytes: Buffer.concat([content, Buffer.alloc(1)]) };
    if (!functions[name](given, null, null, null, null, NEVER_ASK, result)) return null;
    try {
      return Buffer.from(new Uint8Array(koffi.view(result.bytes, result.length!))); // a copy
    } finally {
      free(result.bytes);
    }
  };
}
