import { randomBytes } from "node:crypto";
import { lstatSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { isPlainRecord } from "../../common/exact-record.ts";
import { digest, emptyFileMap, type FileMap, HEX } from "../files/exact-folder.ts";
import { collectFiles, fileIdentity, regularPath, validateFiles, verifyFiles } from "./build-files.ts";
import type { BuildIdentity } from "./runtime-identity.ts";

/** The list of everything that belongs to a build, in its page folder. */
export const MANIFEST = "plivora-build.json";

/** What a build was made from. The members are digested and stored in this order. */
interface SourceSnapshot {
  version: string;
  /** What runs outside the page, below the application folder. */
  runtimeFiles: FileMap;
  /** What the page was built from, below the source tree. */
  frontendSources: FileMap;
  packageSha256: string;
  lockSha256: string;
}

export interface BuildManifest extends SourceSnapshot {
  schema: typeof SCHEMA;
  buildId: string;
  sourceSha256: string;
  frontendSha256: string;
  /** The page folder's files, without the manifest. */
  assets: FileMap;
}

const SCHEMA = "plivora.build.v1";
const MAX_MANIFEST_BYTES = 4 * 1024 ** 2;

/** Without them no launch gets far enough to notice what is missing. */
const REQUIRED_FILES = [
  "desktop/main.js",
  "desktop/page/desktop-bridge.js",
  "server/server.js",
  "server/access/runtime-identity.js",
];

const PAGE_SOURCES = ["index.html", "vite.config.ts", "scripts/write-build-manifest.mjs"];
/** A change of these starts no new build, so the next launch would be refused for it. */
const UNBUILT = ["**/*.test.ts", "**/.*"].map(globRegex);

/**
 * Refuses an installation that is stale, incomplete or mixed and, where the sources lie beside it, a build that doesn't
 * match them any more. It guards against accidents: whoever can change the files can change the manifest too.
 */
export function verifyBuild(application: string, packaged: boolean, version: string): BuildIdentity {
  const manifest = readBuildManifest(application, version);
  const { buildId, runtimeFiles, assets, sourceSha256, frontendSha256 } = manifest;
  validateFiles(manifest.frontendSources);
  if (!REQUIRED_FILES.every((name) => hasFile(runtimeFiles, name))) throw new Error("BUILD_RUNTIME_MISSING");
  if (!hasFile(assets, "index.html") || hasFile(assets, MANIFEST)) throw new Error("BUILD_INDEX_MISSING");
  verifyFiles(application, runtimeFiles);
  verifyFiles(join(application, "app"), assets);
  if (objectDigest(collectAssets(application)) !== frontendSha256) throw new Error("BUILD_ASSET_SET_MISMATCH");
  if (!packaged && objectDigest(snapshotSources(application)) !== sourceSha256) {
    throw new Error("BUILD_SOURCE_MISMATCH");
  }
  return Object.freeze({ buildId, version, sourceSha256, frontendSha256 });
}

/** The manifest of that version's build, whose lists fit its digests. The files themselves were not looked at. */
export function readBuildManifest(application: string, version: string): BuildManifest {
  const manifest = readManifest(application, version) as unknown as BuildManifest;
  const { runtimeFiles, frontendSources, assets, packageSha256, lockSha256 } = manifest;
  const sourceSha256 = objectDigest({ version, runtimeFiles, frontendSources, packageSha256, lockSha256 });
  if (manifest.sourceSha256 !== sourceSha256 || manifest.frontendSha256 !== objectDigest(assets)) {
    throw new Error("BUILD_MANIFEST_MISMATCH");
  }
  return manifest;
}

/** The manifest of what the application folder holds now. Nothing there may change any more once it is stored. */
export function createManifest(snapshot: SourceSnapshot, assets: FileMap): BuildManifest {
  validateFiles(assets);
  return {
    schema: SCHEMA,
    buildId: randomBytes(16).toString("hex"),
    ...snapshot,
    sourceSha256: objectDigest(snapshot),
    frontendSha256: objectDigest(assets),
    assets,
  };
}

/** Every file of the page folder. */
export function collectAssets(application: string): FileMap {
  return collectFiles(join(application, "app"), { exclude: [globRegex(MANIFEST)] });
}

/** The build's runtime files are those that the package description names in `build.files`. */
export function snapshotSources(application: string): SourceSnapshot {
  const sources = join(application, "..");
  const { version, patterns } = readPackage(sources);
  const exclude = patterns.flatMap((pattern) => (pattern.startsWith("!") ? globRegex(pattern.slice(1)) : []));
  const runtimeFiles = emptyFileMap();
  for (const pattern of patterns) {
    if (/^(!|node_modules\/|app\/|public\/)/.test(pattern)) continue;
    if (pattern.endsWith("/**/*")) {
      Object.assign(runtimeFiles, collectFiles(application, { below: pattern.slice(0, -"/**/*".length), exclude }));
    } else if (pattern.includes("*")) throw new Error("BUILD_SCOPE_UNSUPPORTED");
    else runtimeFiles[pattern] = fileIdentity(application, pattern);
  }
  const frontendSources = emptyFileMap();
  for (const below of ["src", "public"]) {
    Object.assign(frontendSources, collectFiles(sources, { below, exclude: UNBUILT }));
  }
  for (const name of PAGE_SOURCES) frontendSources[name] = fileIdentity(sources, name);
  validateFiles(runtimeFiles);
  validateFiles(frontendSources);
  return {
    version,
    runtimeFiles,
    frontendSources,
    packageSha256: fileIdentity(sources, "package.json").sha256,
    lockSha256: fileIdentity(sources, "package-lock.json").sha256,
  };
}

/** The same for the same content, whatever the order of its members. */
export function objectDigest(value: unknown): string {
  return digest(canonicalJson(value));
}

/** The members of every object stand in the order of their names. */
function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  const members = Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1));
  return `{${members.map(([name, member]) => `${JSON.stringify(name)}:${canonicalJson(member)}`).join(",")}}`;
}

function readManifest(application: string, version: string): Record<string, unknown> {
  const path = regularPath(join(application, "app"), MANIFEST);
  if (lstatSync(path).size > MAX_MANIFEST_BYTES) throw new Error("BUILD_MANIFEST_LIMIT");
  const manifest: unknown = JSON.parse(readFileSync(path, "utf8"));
  const isOurs =
    isPlainRecord(manifest) &&
    manifest.schema === SCHEMA &&
    matches(/^[0-9a-f]{32}$/, manifest.buildId) &&
    manifest.version === version &&
    matches(HEX, manifest.packageSha256) &&
    matches(HEX, manifest.lockSha256);
  if (!isOurs) throw new Error("BUILD_IDENTITY_INVALID");
  return manifest;
}

function readPackage(sources: string): { version: string; patterns: string[] } {
  const description: unknown = JSON.parse(readFileSync(regularPath(sources, "package.json"), "utf8"));
  const { version, build } = isPlainRecord(description) ? description : {};
  const patterns = isPlainRecord(build) ? build.files : undefined;
  if (typeof version !== "string" || !Array.isArray(patterns)) throw new Error("BUILD_PACKAGE_INVALID");
  return { version, patterns: patterns.map(String) };
}

/** Matches whole paths: "*" stands for a part of a name, "**" for anything, with a slash behind it for any folders. */
function globRegex(pattern: string): RegExp {
  const parts: Record<string, string> = { "**/": "(?:.*/)?", "**": ".*", "*": "[^/]*" };
  const source = pattern.replace(/\*\*\/|\*\*|\*|[^*]/g, (part) => parts[part] ?? part.replace(/\W/, "\\$&"));
  return new RegExp(`^${source}$`, "s");
}

function hasFile(files: unknown, name: string): boolean {
  return isPlainRecord(files) && Object.hasOwn(files, name);
}

function matches(pattern: RegExp, value: unknown): boolean {
  return typeof value === "string" && pattern.test(value);
}
