import { existsSync } from "node:fs";
import { join } from "node:path";
import { createParseCache } from "../../files/parse-cache.ts";
import { fileState } from "../file-memory.ts";
import type { DiscoveredPlugin } from "../plugin-discovery.ts";
import { listPackageFolder, type PackageFile, PLUGIN_SIGNATURE_FILE } from "./package-files.ts";
import { type PackageVerification, verifyPackageEntries } from "./plugin-signing.ts";
import type { TrustedKeys } from "./trusted-keys.ts";

interface SignatureStatus {
  signatureStatus: "builtin" | "invalid" | PackageVerification["status"];
  /** Null when the signature is invalid, like the fingerprint: it could name anybody. */
  signatureKeyId: string | null;
  packageFingerprint: string | null;
  /** What is wrong with the package. */
  signatureError: string | null;
}

export type ReadPluginSignature = (plugin: Pick<DiscoveredPlugin, "source" | "dir">) => SignatureStatus;

const UNKNOWN = { signatureKeyId: null, packageFingerprint: null, signatureError: null };
const MAX_REMEMBERED_PLUGINS = 1000;

/** Tells how the signature of a plug-in stands now. The files are read again only when one of them has changed. */
export function createSignatureReader(trustedKeys: TrustedKeys): ReadPluginSignature {
  const memory = createParseCache<SignatureStatus>(MAX_REMEMBERED_PLUGINS);
  return function readPluginSignature({ source, dir }) {
    if (source === "builtin") return { signatureStatus: "builtin", ...UNKNOWN };
    if (!existsSync(join(dir, PLUGIN_SIGNATURE_FILE))) return { signatureStatus: "unsigned", ...UNKNOWN };
    try {
      const files = listPackageFolder(dir);
      const state = files.map(({ path }) => `${path} ${fileState(join(dir, path))}`).join("\n");
      const status = memory.get(dir, state) ?? verify(files);
      memory.set(dir, state, status);
      return status;
    } catch (error) {
      return invalid(error); // there is a link in it, for instance
    }
  };

  function verify(files: readonly PackageFile[]): SignatureStatus {
    try {
      const { status, keyId, fingerprint } = verifyPackageEntries(files, { trustedKeys });
      return { signatureStatus: status, signatureKeyId: keyId, packageFingerprint: fingerprint, signatureError: null };
    } catch (error) {
      return invalid(error);
    }
  }
}

function invalid(error: unknown): SignatureStatus {
  return { signatureStatus: "invalid", ...UNKNOWN, signatureError: (error as Error).message };
}
