/*
 * Turns what an author or the server has written into a manifest that the rest of the page can use
 * without asking whether a member is there. `parseManifest` first has `problemsOf` collect the
 * faults from the small checking functions, which each answer a list that is empty when all is
 * well. Only if the joined list is empty does it build a new object, filling in defaults and
 * leaving out unknown members and permissions.
 */
import { normalizeToolSpec, type ToolSpec, validateToolSpec } from "../../common/agent-tool-spec.ts";
import { isPlainRecord, recordOrEmpty, type UnknownRecord } from "../../common/exact-record.ts";
import { isMinimumPluginVersion, isValidPluginId, pluginIdOf, pluginRuntimeOf } from "../../common/plugin-platform.ts";
import { problemUnless } from "../../common/problem-unless.ts";

/** A manifest with all that the page needs of it. Members that nothing here checks are as the plug-in's author wrote them. */
export interface PluginManifest {
  /**
   * The only version that is accepted; a text `"3"` is refused.
   */
  manifestVersion: 3;
  /**
   * The author's own or one derived from the name, as `pluginIdOf` decides.
   */
  id: string;
  name: string;
  version: string;
  description: string;
  author: string;
  /** The path of the module that the plug-in starts with, in its package. */
  entryPoint: string;
  /**
   * Only known ones: others are dropped when the manifest is read, without an error.
   */
  permissions: PluginPermission[];
  activationEvents: string[];
  /** The least version of the plug-in platform. */
  minAppVersion: string;
  /** The least version of each plug-in that this one needs, by their ids. */
  dependencies: Record<string, string>;
  /**
   * Only `productPack` in here is checked.
   */
  contributes: UnknownRecord;
  tools: ToolSpec[];
  i18n: { defaultLocale?: string; messages?: Record<string, Record<string, string>> } | null;
  /**
   * The loader runs "worker" in a sandbox host and imports "legacy" code into the page itself.
   */
  runtime: { type: "legacy" | "worker"; apiVersion: "1" };
  /**
   * Null when nothing was declared, otherwise with at least one pattern, in lower case.
   */
  networkAccess: { allowedDomains: string[] } | null;
}

/**
 * Derived from the list below, so a new permission needs to be added only there.
 */
export type PluginPermission = (typeof ALL_PERMISSIONS)[number];

/**
 * Also the filter for manifests: a permission that is missing here never reaches a plug-in's
 * `permissions`, and its author gets no error.
 */
export const ALL_PERMISSIONS = Object.freeze([
  "models:read",
  "models:write",
  "models:delete",
  "files:read",
  "files:write",
  "collections:read",
  "collections:write",
  "events:subscribe",
  "events:emit",
  "storage:read",
  "storage:write",
  "agent:tools",
  "memory:retrieve",
  "workflows:orchestrate",
  "ui:toolbar",
  "ui:contextmenu",
  "ui:settings",
  "ui:commands",
  "fileTypes:register",
  "plugins:communicate",
  "network:fetch",
  "network:proxy",
  "productpack:extend",
] as const);

/** Any host, a host with all below it, or one host. Names without a dot and numeric addresses are none of these. */
const DOMAIN_PATTERN = /^(?:\*|(?:\*\.)?[a-z0-9.-]+\.[a-z]{2,})$/i;
/**
 * Both limits are inclusive: 32 channels pass, 33 don't.
 */
const MAX_CHANNELS = 32;
const MAX_FORMATS = 16;

const invalidManifest = (problems: readonly string[]) => new Error(`Invalid manifest: ${problems.join("; ")}`);

/** Reads a manifest, or its JSON text. Throws everything that is wrong with it at once. */
export function parseManifest(raw: unknown): PluginManifest {
  // Text that isn't JSON fails right here with the parser's own `SyntaxError`, not with a list of
  // problems.
  const source: unknown = typeof raw === "string" ? JSON.parse(raw) : raw;
  // Must come before `problemsOf`, which takes members out of the record and would itself throw on
  // null.
  if (!isPlainRecord(source)) throw invalidManifest(["it must be an object"]);
  const problems = problemsOf(source);
  if (problems.length > 0) throw invalidManifest(problems);

  // The three picked members are known to be there, since `problemsOf` has found nothing missing.
  // The others may be absent and get their defaults below.
  const manifest = source as Partial<PluginManifest> & Pick<PluginManifest, "name" | "version" | "entryPoint">;
  const { name, version, entryPoint, networkAccess } = manifest;
  // Built member by member, so that nothing unknown is carried along. The defaults use `||`, so an
  // empty text or null is replaced just like a missing member.
  return {
    manifestVersion: 3,
    id: pluginIdOf(source) as string,
    name,
    version,
    description: manifest.description || "",
    author: manifest.author || "",
    entryPoint,
    permissions: (manifest.permissions || []).filter((permission) => ALL_PERMISSIONS.includes(permission)),
    activationEvents: manifest.activationEvents || ["onStartup"],
    minAppVersion: manifest.minAppVersion || "1.0.0",
    dependencies: manifest.dependencies || {},
    contributes: manifest.contributes || {},
    tools: (manifest.tools || []).map((tool) => normalizeToolSpec(tool)),
    i18n: manifest.i18n || null,
    runtime: { type: pluginRuntimeOf(source) === "worker" ? "worker" : "legacy", apiVersion: "1" },
    networkAccess: networkAccess
      ? { allowedDomains: networkAccess.allowedDomains.map((domain) => domain.toLowerCase()) }
      : null,
  };
}

function problemsOf(manifest: UnknownRecord): string[] {
  const { name, version, entryPoint, manifestVersion, dependencies, tools, networkAccess } = manifest;
  const permissions = manifest.permissions || [];
  // Returns at once, with this problem alone, because the checks below call `includes` on the list
  // and a text has a method of that name, too: "models:read" would be searched for parts of words.
  if (!Array.isArray(permissions)) return ["permissions must be an array"];
  // The order here is the order in the error message. A missing name silences the complaint about
  // the id, so that one fault isn't reported twice. For dependencies and tools, `??` lets null
  // pass as left out, while `false` is refused.
  return [
    ...problemUnless(Boolean(name), "name is required"),
    ...problemUnless(!name || Boolean(pluginIdOf(manifest)), "id is required when the name is no text"),
    ...problemUnless(Boolean(version), "version is required"),
    ...problemUnless(Boolean(entryPoint), "entryPoint is required"),
    ...problemUnless(manifestVersion === 3, "manifestVersion must be 3"),
    ...dependencyProblems(dependencies ?? {}),
    ...toolProblems(tools ?? []),
    ...networkProblems(networkAccess),
    ...runtimeProblems(pluginRuntimeOf(manifest)),
    ...problemUnless(
      isAbsent(networkAccess) || permissions.includes("network:fetch"),
      'networkAccess is declared but "network:fetch" is missing from permissions',
    ),
    ...productPackProblems(recordOrEmpty(manifest.contributes).productPack, permissions),
  ];
}

function dependencyProblems(dependencies: unknown): string[] {
  if (!isPlainRecord(dependencies)) return ["dependencies must be an object"];
  // One entry can give two problems: `"a b": ">= 1.0.0"` has a space in the id and another in the
  // version.
  return Object.entries(dependencies).flatMap(([id, version]) => [
    ...problemUnless(isValidPluginId(id), `dependencies.${id} has an invalid plugin id`),
    ...problemUnless(isMinimumPluginVersion(version), `dependencies.${id} must be a minimum semantic version`),
  ]);
}

function toolProblems(tools: unknown): string[] {
  return Array.isArray(tools) ? tools.flatMap((tool) => validateToolSpec(tool)) : ["tools must be an array"];
}

function networkProblems(networkAccess: unknown): string[] {
  if (isAbsent(networkAccess)) return [];
  const { allowedDomains } = recordOrEmpty(networkAccess);
  // An empty list is refused as well: whoever declares network access has to name at least one
  // host pattern.
  if (!Array.isArray(allowedDomains) || allowedDomains.length === 0) {
    return ["networkAccess.allowedDomains must be a non-empty string array when networkAccess is declared"];
  }
  return allowedDomains.flatMap((pattern) =>
    problemUnless(
      typeof pattern === "string" && DOMAIN_PATTERN.test(pattern),
      `networkAccess.allowedDomains: invalid domain pattern "${pattern}"`,
    ),
  );
}

function runtimeProblems(kind: unknown): string[] {
  // No kind at all is fine: `parseManifest` makes "legacy" of whatever isn't "worker".
  const isKnown = !kind || kind === "legacy" || kind === "worker";
  return problemUnless(isKnown, 'runtime.type must be "legacy" or "worker"');
}

function productPackProblems(productPack: unknown, permissions: readonly unknown[]): string[] {
  if (isAbsent(productPack)) return [];
  const mayExtend = permissions.includes("productpack:extend");
  // A missing permission doesn't end the check, so the author learns of faults in the shape at the
  // same time.
  const problems = problemUnless(mayExtend, "contributes.productPack requires productpack:extend permission");
  if (!isPlainRecord(productPack)) return [...problems, "contributes.productPack must be an object"];
  const { channels, formats } = productPack;
  return [
    ...problems,
    ...listProblems("contributes.productPack.channels", channels ?? [], MAX_CHANNELS),
    ...listProblems("contributes.productPack.formats", formats ?? [], MAX_FORMATS),
  ];
}

function listProblems(about: string, value: unknown, maxLength: number): string[] {
  // The type is tested first, since a text has a `length`, too.
  const isGood = Array.isArray(value) && value.length <= maxLength;
  return problemUnless(isGood, `${about} must be an array with at most ${maxLength} entries`);
}

/**
 * JSON can't express `undefined`, so null counts as left out. Other falsy values don't:
 * `networkAccess: false` is checked and refused.
 */
function isAbsent(value: unknown): boolean {
  return value === undefined || value === null;
}
