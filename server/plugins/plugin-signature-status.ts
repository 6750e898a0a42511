import { existsSync } from "node:fs";
import { join } from "node:path";
import { PLUGIN_SIGNATURE_FILE } from "./package-files.ts";
import type { DiscoveredPlugin } from "./plugin-discovery.ts";
import { type PackageVerification, verifyPluginDirectory } from "./plugin-signing.ts";
import type { TrustedKeys } from "./trusted-keys.ts";

interface SignatureStatus {
  signatureStatus: "builtin" | "invalid" | PackageVerification["status"];
  signatureKeyId: string | null;
  packageFingerprint: string | null;
  /** What is wrong with the package. */
  signatureError: string | null;
}

const UNKNOWN = { signatureKeyId: null, packageFingerprint: null, signatureError: null };

/** How the signature of a plug-in stands now, by its files. `registered`: what was stored when it was installed. */
export function currentPluginSignature(
  { source, dir }: Pick<DiscoveredPlugin, "source" | "dir">,
  registered: Pick<SignatureStatus, "signatureKeyId" | "packageFingerprint">,
  trustedKeys: TrustedKeys,
): SignatureStatus {
  if (source === "builtin") return { signatureStatus: "builtin", ...UNKNOWN };
  if (!existsSync(join(dir, PLUGIN_SIGNATURE_FILE))) return { signatureStatus: "unsigned", ...UNKNOWN };
  try {
    const { status, keyId, fingerprint } = verifyPluginDirectory(dir, { trustedKeys });
    return { signatureStatus: status, signatureKeyId: keyId, packageFingerprint: fingerprint, signatureError: null };
  } catch (error) {
    const { signatureKeyId, packageFingerprint } = registered;
    const { message } = error as Error;
    return { signatureStatus: "invalid", signatureKeyId, packageFingerprint, signatureError: message };
  }
}
