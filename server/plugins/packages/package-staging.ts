import { existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { isValidPluginId } from "../../../common/plugin-platform.ts";
import { openArchive } from "../../files/archive-reader.ts";
import { validateZipArchive } from "../../files/archive-safety.ts";
import { safeJoin } from "../../files/contained-path.ts";
import { listPackageFolder, MAX_PLUGIN_FILE_BYTES, type PackageFile } from "./package-files.ts";
import {
  type PackageVerification,
  verifyPackageEntries,
  verifyPluginDirectory,
  verifyPluginZipEntries,
} from "./plugin-signing.ts";
import type { TrustedKeys } from "./trusted-keys.ts";

interface StagingRequest {
  /** A folder, or an archive whose name ends in ".zip". */
  sourcePath: string;
  /** A new folder for the copy. */
  folder: string;
  trustedKeys: TrustedKeys;
  expectedPluginId?: string;
}

/** A whole copy of a package that one of our signers has signed. */
export interface StagedPackage {
  folder: string;
  pluginId: string;
  manifest: UnknownRecord;
  signatureStatus: PackageVerification["status"];
  signatureKeyId: string | null;
  packageFingerprint: string | null;
}

const MIB = 1024 * 1024;
const ZIP_LIMITS = { maxEntries: 10_000, maxEntryBytes: 256 * MIB, maxTotalBytes: 512 * MIB };

const installError = (message: string, code = "PLUGIN_INSTALL_FAILED") => new Failure(400, message, { code });
const unsigned = (message: string) => installError(message, "PLUGIN_SIGNATURE_REQUIRED");
const untrusted = (message: string) => installError(message, "PLUGIN_SIGNATURE_UNTRUSTED");

/** Checks a package and copies it. The copy is checked too: the source may have changed meanwhile, or the disk be bad. */
export function stagePackage({ sourcePath, folder, ...expected }: StagingRequest): StagedPackage {
  if (!sourcePath || !existsSync(sourcePath)) throw installError("sourcePath does not exist");
  const files = /\.zip$/i.test(sourcePath)
    ? readSignedArchive(sourcePath, expected)
    : readSignedFolder(sourcePath, expected);
  for (const { path, read } of files) {
    const target = safeJoin(folder, path);
    mkdirSync(dirname(target), { recursive: true });
    writeFileSync(target, read(MAX_PLUGIN_FILE_BYTES));
  }
  const { status, manifest, keyId, fingerprint } = requireTrusted(verifyPluginDirectory(folder, expected));
  const { id: pluginId } = manifest;
  // A signature takes a number for its text, but nobody would find the plug-in afterwards.
  if (!isValidPluginId(pluginId)) throw installError("Plugin manifest must have a valid id");
  return {
    folder,
    pluginId,
    manifest,
    signatureStatus: status,
    signatureKeyId: keyId,
    packageFingerprint: fingerprint,
  };
}

type Expected = Omit<StagingRequest, "sourcePath" | "folder">;

function readSignedArchive(path: string, expected: Expected): readonly PackageFile[] {
  const archive = openArchive(path);
  validateZipArchive(archive, ZIP_LIMITS);
  const { status, files } = verifyPluginZipEntries(
    archive.entries.filter(({ isDirectory }) => !isDirectory),
    expected,
  );
  if (status === "unsigned") throw unsigned("Plugin ZIP must include a valid plugin-signature.json.");
  if (status !== "signed-trusted") throw untrusted("Plugin ZIP is signed but its key is not trusted by Plivora.");
  return files;
}

function readSignedFolder(path: string, expected: Expected): readonly PackageFile[] {
  const files = listPackageFolder(findPackageFolder(path));
  requireTrusted(verifyPackageEntries(files, expected));
  return files;
}

function requireTrusted(verification: PackageVerification): PackageVerification {
  if (verification.status === "signed-trusted") return verification;
  throw untrusted("Extracted plugin signature is not trusted by Plivora.");
}

/** The folder itself, or the only one in it that holds a plug-in. */
function findPackageFolder(path: string): string {
  const holdsPlugin = (folder: string) => existsSync(join(folder, "manifest.json"));
  if (holdsPlugin(path)) return path;
  const entries = statSync(path).isDirectory() ? readdirSync(path, { withFileTypes: true }) : [];
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(path, name));
  const [found, ...others] = folders.filter(holdsPlugin);
  if (!found || others.length > 0) throw installError("manifest.json not found in plugin folder");
  return found;
}
