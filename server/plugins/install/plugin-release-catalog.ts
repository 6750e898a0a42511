/*
 * Turns the bytes of a release catalogue into a checked object of known shape, and answers
 * questions about it. Parsing limits the size, reads the JSON and hands the value on to be
 * validated; only a value without problems is rebuilt field by field. Choosing a release and
 * planning dependencies work on that normal form and rely on it, for example on digests in lower
 * case. The check of package addresses stands apart and needs only the address and the host.
 */
import { Failure } from "../../../common/failure.ts";
import { normalizePluginCatalogMetadata, type PluginCatalogMetadata } from "../plugin-catalog.ts";
import { normalizeDependencyMap } from "../plugin-compatibility.ts";
import { PLUGIN_RELEASE_CHANNELS, validatePluginReleaseCatalog } from "./release-catalog-rules.ts";

/** What the release host offers, as it was checked and brought into form. */
export interface PluginReleaseCatalog {
  catalogVersion: 1;
  product: "plivora";
  generatedAt: string;
  plugins: PluginReleaseEntry[];
}

interface PluginReleaseEntry extends PluginCatalogMetadata {
  id: string;
  name: string;
  description: string;
  author: string;
  iconUrl?: string;
  permissions?: string[];
  /**
   * A channel without a release has no key here, so a lookup may give undefined.
   */
  channels: Partial<Record<PluginReleaseChannel, PluginRelease>>;
}

export interface PluginRelease {
  version: string;
  packageUrl: string;
  /**
   * In lower case once normalized; the download compares it as text with the digest of the file.
   */
  sha256: string;
  /**
   * The exact size of the package: it is the limit while loading, and the file must have just as
   * many bytes afterwards.
   */
  bytes: number;
  signatureKeyId: string;
  releaseDate: string;
  minAppVersion?: string;
  dependencies?: Record<string, string>;
  releaseNotes?: string;
  releaseNotesUrl?: string;
}

/** Which release of which plug-in is wanted. */
export interface ReleaseRequest {
  pluginId: string;
  channel: string;
  /** Only this version will do; an empty text takes whatever the catalogue has. */
  version: string;
}

type PluginReleaseChannel = (typeof PLUGIN_RELEASE_CHANNELS)[number];

export const PLUGIN_CATALOG_MAX_BYTES = 1_048_576;

const MAX_TEXT = 256;
/**
 * The slash at the end matters: without it, a folder whose name merely begins with "official"
 * would match as well.
 */
const PACKAGE_PATHS = "/plugins/official/";

const remoteError = (message: string, code = "PLUGIN_REMOTE_CATALOG_INVALID", statusCode = 400) =>
  new Failure(statusCode, message, { code });
export const catalogTooLarge = () =>
  remoteError("Remote plugin catalog is missing or too large.", "PLUGIN_CATALOG_TOO_LARGE");

/** Reads the catalogue as it came from the host. */
export function parseRemotePluginCatalog(body: Buffer): PluginReleaseCatalog {
  // A body of exactly the limit still passes. The size is checked before decoding and parsing, so
  // neither has to work on more than that.
  if (body.length > PLUGIN_CATALOG_MAX_BYTES) throw catalogTooLarge();
  let value: unknown;
  try {
    value = JSON.parse(body.toString("utf8"));
  } catch (error) {
    throw remoteError(`Remote plugin catalog is invalid JSON: ${(error as Error).message}`);
  }
  return normalizePluginReleaseCatalog(value);
}

/** The release on the wanted channel, with the entry of its plug-in. */
export function selectRemotePluginRelease(
  catalog: PluginReleaseCatalog,
  { pluginId, channel, version }: ReleaseRequest,
) {
  if (!pluginId) throw remoteError("pluginId is required.");
  // Finding the name in the list, instead of just testing for it, gives a value of the narrow type
  // that can index the channels.
  const known = PLUGIN_RELEASE_CHANNELS.find((name) => name === channel);
  if (!known) throw remoteError(`Unsupported plugin release channel: ${channel}`);
  const plugin = catalog.plugins.find(({ id }) => id === pluginId);
  if (!plugin) {
    throw remoteError(`Plugin is not listed in the remote catalog: ${pluginId}`, "PLUGIN_NOT_IN_CATALOG", 404);
  }
  const release = plugin.channels[known];
  if (!release) throw remoteError(`Plugin has no ${known} release: ${pluginId}`, "PLUGIN_RELEASE_NOT_FOUND", 404);
  // The catalogue holds one release for each channel, so asking for an older version fails here
  // instead of getting a different one.
  if (version && version !== release.version) {
    const message = `Requested version is not the catalog version: ${version}`;
    throw remoteError(message, "PLUGIN_RELEASE_VERSION_MISMATCH");
  }
  return { plugin, release, channel: known };
}

/** Refuses to load a package from anywhere but the official folder of the release host. */
export function assertOfficialPluginPackageUrl(address: string, releaseHost: string): string {
  if (!URL.canParse(address)) throw remoteError("Plugin package URL is invalid.");
  const url = new URL(address);
  // A parsed host name is in lower case, so the release host must be passed in that form, too.
  if (url.protocol !== "https:" || url.hostname !== releaseHost) {
    throw remoteError("Plugin package URL must use the official Plivora update host.", "PLUGIN_REMOTE_HOST_DENIED");
  }
  // The path is tested after parsing, when dot segments are resolved: "/plugins/official/../a.zip"
  // has become "/plugins/a.zip" and is refused.
  if (!url.pathname.startsWith(PACKAGE_PATHS)) {
    throw remoteError("Plugin package URL is outside the official plugin path.", "PLUGIN_REMOTE_PATH_DENIED");
  }
  return url.href;
}

export function normalizePluginReleaseCatalog(value: unknown): PluginReleaseCatalog {
  // This must come first: the cast and the conversions below take the types for granted, and
  // toISOString would throw on an unreadable date.
  const problems = validatePluginReleaseCatalog(value);
  if (problems.length > 0) throw new Error(`Invalid plugin release catalog: ${problems.join("; ")}`);
  const { generatedAt, plugins } = value as PluginReleaseCatalog;
  return {
    catalogVersion: 1,
    product: "plivora",
    generatedAt: new Date(generatedAt).toISOString(),
    plugins: plugins.map(normalizeEntry),
  };
}

function normalizeEntry(entry: PluginReleaseEntry): PluginReleaseEntry {
  const { id, name, description, author, iconUrl, permissions, channels } = entry;
  // Starting from the list of channels fixes their order, whatever order the catalogue uses.
  const present = PLUGIN_RELEASE_CHANNELS.filter((channel) => channels[channel] !== undefined);
  // Only the named fields are taken over, so unknown ones are dropped. The metadata is spread
  // after the texts and wins where both have a field.
  return {
    id,
    name: cut(name),
    description: cut(description),
    author: cut(author),
    ...normalizePluginCatalogMetadata(entry),
    ...(iconUrl && { iconUrl }),
    ...(permissions && { permissions: [...new Set(permissions)] }),
    channels: Object.fromEntries(present.map((channel) => [channel, normalizeRelease(channels[channel]!)])),
  };
}

function normalizeRelease(release: PluginRelease): PluginRelease {
  const { version, packageUrl, sha256, bytes, signatureKeyId, releaseDate } = release;
  const { minAppVersion, dependencies, releaseNotes, releaseNotesUrl } = release;
  // Optional fields that are missing or empty get no key at all. Notes of blanks aren't empty
  // before trimming, so they stay as an empty text.
  return {
    version,
    packageUrl,
    sha256: sha256.toLowerCase(),
    bytes,
    signatureKeyId,
    releaseDate: new Date(releaseDate).toISOString(),
    ...(minAppVersion && { minAppVersion }),
    ...(dependencies && { dependencies: normalizeDependencyMap(dependencies) }),
    ...(releaseNotes && { releaseNotes: releaseNotes.trim() }),
    ...(releaseNotesUrl && { releaseNotesUrl }),
  };
}

function cut(text: string | undefined): string {
  // Trimming comes before cutting, so blanks in front don't use up the 256 characters; a missing
  // text becomes an empty one.
  return text?.trim().slice(0, MAX_TEXT) ?? "";
}
