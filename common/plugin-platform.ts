import { hasControlCharacter } from "./control-characters.ts";
import { recordOrEmpty, type UnknownRecord } from "./exact-record.ts";
import { trimmed } from "./import-contract-values.ts";
import { isPlainPath } from "./plain-path.ts";

/**
 * The version of what plug-ins can rely on, not the program's own. It changes only when their API or their manifest
 * changes incompatibly.
 */
export const PLATFORM_VERSION = "2.0.0";

/** So many failures in a row switch a plug-in off. */
export const PLUGIN_FAILURE_THRESHOLD = 3;

export interface PluginVersion {
  /** As written, without its operator. */
  text: string;
  major: number;
  minor: number;
  patch: number;
  prerelease: readonly string[];
}

/** Every operator means the same: at least this version. */
const OPERATOR = /^(?:>=|[~^=])/;
const VERSION = /^(\d+)\.(\d+)\.(\d+)(?:-([0-9A-Za-z.-]+))?(?:\+[0-9A-Za-z.-]+)?$/;
const REQUIRED_VERSION = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?$/;

export function isValidPluginId(id: unknown): id is string {
  return typeof id === "string" && /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/.test(id);
}

/** The id that a manifest gives itself, or else the one that its name makes. It may be no valid one. */
export function pluginIdOf(manifest: unknown): unknown {
  const { id, name } = recordOrEmpty(manifest);
  if (id || typeof name !== "string") return id;
  return name.toLowerCase().replace(/[^a-z0-9_-]/gu, "-");
}

/** Whether a path can name a file of a plug-in: as part of an address, too, it must mean exactly that file. */
export function isPluginFilePath(path: unknown): path is string {
  return typeof path === "string" && isPlainPath(path) && !/[?#]/.test(path) && !hasControlCharacter(path);
}

/** Whether a path can name the module that a plug-in starts with. */
export function isPluginModulePath(path: unknown): path is string {
  return isPluginFilePath(path) && /\.m?js$/i.test(path);
}

/** "worker" for a plug-in that runs in the sandbox. Anything can stand in a manifest. */
export function pluginRuntimeOf(manifest: UnknownRecord): unknown {
  const { runtime } = manifest;
  return typeof runtime === "string" ? runtime : recordOrEmpty(runtime).type;
}

/** Whether a plug-in may reach a host by one of its `allowedDomains`. "*.example.com" covers "example.com" itself. */
export function matchesDomainPattern(hostname: string | undefined, pattern: string | undefined): boolean {
  const host = hostname?.toLowerCase();
  const allowed = pattern?.toLowerCase();
  if (!host || !allowed) return false;
  if (allowed === "*") return true;
  if (!allowed.startsWith("*.")) return host === allowed;
  const domain = allowed.slice(2);
  return host === domain || host.endsWith(`.${domain}`);
}

/** Reads a version, or the least version that is asked for; null for anything else. */
export function parsePluginVersion(value: unknown): PluginVersion | null {
  const text = trimmed(value).replace(OPERATOR, "").trimStart();
  const parts = VERSION.exec(text);
  if (!parts) return null;
  const [, major, minor, patch, prerelease] = parts;
  return {
    text,
    major: Number(major),
    minor: Number(minor),
    patch: Number(patch),
    prerelease: prerelease?.split(".") ?? [],
  };
}

/** Whether a dependency asks for its least version as it should: the operator stands right before it. */
export function isMinimumPluginVersion(value: unknown): boolean {
  return REQUIRED_VERSION.test(trimmed(value).replace(OPERATOR, ""));
}

/** -1, 0 or 1 as the first version is older than the second, as old or newer. What can't be read is as old as any. */
export function comparePluginVersions(one: string | PluginVersion, other: string | PluginVersion): number {
  const left = typeof one === "object" ? one : parsePluginVersion(one);
  const right = typeof other === "object" ? other : parsePluginVersion(other);
  if (!left || !right) return 0;
  return (
    Math.sign(left.major - right.major) ||
    Math.sign(left.minor - right.minor) ||
    Math.sign(left.patch - right.patch) ||
    comparePrereleases(left.prerelease, right.prerelease)
  );
}

function comparePrereleases(one: readonly string[], other: readonly string[]): number {
  // A version comes after its own prereleases.
  if (one.length === 0 || other.length === 0) return Math.sign(other.length - one.length);
  for (const [index, identifier] of one.entries()) {
    const counterpart = other[index];
    if (counterpart === undefined) return 1;
    const order = compareIdentifiers(identifier, counterpart);
    if (order !== 0) return order;
  }
  return one.length < other.length ? -1 : 0;
}

function compareIdentifiers(one: string, other: string): number {
  const [isNumber, isOtherNumber] = [one, other].map((identifier) => /^\d+$/.test(identifier));
  if (isNumber && isOtherNumber) return Math.sign(Number(one) - Number(other));
  if (isNumber !== isOtherNumber) return isNumber ? -1 : 1;
  if (one === other) return 0;
  return one < other ? -1 : 1;
}
