import { isPlainRecord, type UnknownRecord } from "../../../common/exact-record.ts";
import { isMinimumPluginVersion, isValidPluginId, parsePluginVersion } from "../../../common/plugin-platform.ts";
import { problemUnless } from "../../../common/problem-unless.ts";
import { validatePluginCatalogMetadata } from "../plugin-catalog.ts";

/** From the one for everybody to the one for the curious. */
export const PLUGIN_RELEASE_CHANNELS = Object.freeze(["stable", "beta", "nightly"] as const);

/** What a member must be, and what is said of it when it isn't. */
type Rule = readonly [name: string, isGood: (value: unknown) => boolean, problem: string];

const CATALOG_RULES: readonly Rule[] = [
  ["catalogVersion", (value) => value === 1, "must be 1"],
  ["product", (value) => value === "plivora", 'must be "plivora"'],
  ["generatedAt", isDateTime, "must be an ISO date"],
];
const ENTRY_RULES: readonly Rule[] = [
  ["id", isValidPluginId, "is invalid"],
  ["name", (value) => isText(value) && value.trim() !== "", "is required"],
  ["description", orAbsent(isText), "must be a string"],
  ["author", orAbsent(isText), "must be a string"],
  ["homepage", orAbsent(isHttpsUrl), "must be an HTTPS URL"],
  ["repository", orAbsent(isHttpsUrl), "must be an HTTPS URL"],
  ["iconUrl", orAbsent(isHttpsUrl), "must be an HTTPS URL"],
];
const PERMISSION_RULES: readonly Rule[] = [
  ["permissions", orAbsent((value) => Array.isArray(value) && value.every(isText)), "must be a string array"],
];
const RELEASE_RULES: readonly Rule[] = [
  ["version", isExactVersion, "must be a semantic version"],
  ["packageUrl", isHttpsUrl, "must be an HTTPS URL"],
  ["sha256", (value) => isText(value) && /^[0-9a-f]{64}$/i.test(value), "must be a SHA-256 hex digest"],
  ["bytes", (value) => Number.isSafeInteger(value) && (value as number) > 0, "must be a positive safe integer"],
  ["signatureKeyId", (value) => isText(value) && /^[A-Za-z0-9][\w.-]{0,63}$/.test(value), "is invalid"],
  ["releaseDate", isDateTime, "must be an ISO date"],
  ["minAppVersion", orAbsent(isExactVersion), "must be a semantic version"],
  ["dependencies", orAbsent(isPlainRecord), "must be an object"],
];
const NOTES_RULES: readonly Rule[] = [
  [
    "releaseNotes",
    orAbsent((value) => isText(value) && value.trim().length <= 2048),
    "must be at most 2048 characters",
  ],
  ["releaseNotesUrl", orAbsent(isHttpsUrl), "must be an HTTPS URL"],
];

/** Everything that is wrong with a catalogue of releases, in the order in which it stands there. */
export function validatePluginReleaseCatalog(catalog: unknown): string[] {
  if (!isPlainRecord(catalog)) return ["catalog must be an object"];
  const { plugins } = catalog;
  return [
    ...problemsOf(catalog, CATALOG_RULES),
    ...(Array.isArray(plugins) ? entriesProblems(plugins) : ["plugins must be an array"]),
  ];
}

function entriesProblems(entries: readonly unknown[]): string[] {
  const ids = new Set<unknown>();
  return entries.flatMap((entry, index) => {
    const about = `plugins[${index}]`;
    if (!isPlainRecord(entry)) return [`${about} must be an object`];
    const isRepeated = entry.id !== undefined && ids.has(entry.id);
    ids.add(entry.id);
    return [
      ...problemUnless(!isRepeated, `${about}.id is duplicated`),
      ...problemsOf(entry, ENTRY_RULES, about),
      ...validatePluginCatalogMetadata(entry).map((problem) => `${about}.${problem}`),
      ...problemsOf(entry, PERMISSION_RULES, about),
      ...channelsProblems(entry.channels, `${about}.channels`),
    ];
  });
}

function channelsProblems(channels: unknown, about: string): string[] {
  if (!isPlainRecord(channels)) return [`${about} must be an object`];
  const releases = Object.entries(channels);
  if (releases.length === 0) return [`${about} must contain at least one release`];
  return releases.flatMap(([channel, release]) => {
    const isKnown = PLUGIN_RELEASE_CHANNELS.some((known) => known === channel);
    if (!isKnown) return [`${about}.${channel} is not a supported release channel`];
    if (!isPlainRecord(release)) return [`${about}.${channel} must be an object`];
    return [
      ...problemsOf(release, RELEASE_RULES, `${about}.${channel}`),
      ...dependenciesProblems(release.dependencies, `${about}.${channel}.dependencies`),
      ...problemsOf(release, NOTES_RULES, `${about}.${channel}`),
    ];
  });
}

function dependenciesProblems(dependencies: unknown, about: string): string[] {
  if (!isPlainRecord(dependencies)) return [];
  return Object.entries(dependencies).flatMap(([id, version]) => [
    ...problemUnless(isValidPluginId(id), `${about}.${id} has an invalid plugin id`),
    ...problemUnless(isMinimumPluginVersion(version), `${about}.${id} must be a minimum semantic version`),
  ]);
}

function problemsOf(record: UnknownRecord, rules: readonly Rule[], about?: string): string[] {
  const place = about ? `${about}.` : "";
  return rules.flatMap(([name, isGood, problem]) => problemUnless(isGood(record[name]), `${place}${name} ${problem}`));
}

/** Null isn't absent: whoever writes it means something. */
function orAbsent(isGood: Rule[1]): Rule[1] {
  return (value) => value === undefined || isGood(value);
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}

function isHttpsUrl(value: unknown): boolean {
  return isText(value) && URL.canParse(value) && new URL(value).protocol === "https:";
}

function isDateTime(value: unknown): boolean {
  return isText(value) && !Number.isNaN(Date.parse(value));
}

/** One version, and not the least one. */
function isExactVersion(value: unknown): boolean {
  return isText(value) && parsePluginVersion(value)?.text === value;
}
