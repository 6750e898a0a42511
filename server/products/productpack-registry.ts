import type { UnknownRecord } from "../../common/exact-record.ts";
import type { ProductPackRecord } from "../../common/product/product-record.ts";
import type { ChannelReadiness } from "../../common/product/readiness.ts";
import type { ReadinessContext } from "./readiness/readiness-context.ts";

// The sales channels that products are checked for, and the forms of package that an import takes. The program's own
// are entered by the modules that know them, others by plug-ins.

export type ValidateChannel = (product: ProductPackRecord, context: ReadinessContext) => ChannelReadiness;

/** What a package says of itself, for a format that has rules of its own. */
interface DescribedPackage {
  manifest: UnknownRecord;
  product: UnknownRecord;
  checksums: UnknownRecord;
  assetNames: readonly string[];
}

interface Registered {
  /** "core", or the plug-in that brought it. */
  owner: string;
  version: string;
}

interface ProductPackChannel extends Registered {
  id: string;
  label: string;
  validate: ValidateChannel;
}

interface ProductPackFormat extends Registered {
  schema: string;
  majorVersions: number[];
  /** Answers false or a list of issues for a package that doesn't fit. */
  validate: ((pack: DescribedPackage) => unknown) | null;
}

type ChannelOptions = Partial<Omit<ProductPackChannel, "id" | "validate">> & { replace?: boolean };
type FormatOptions = Partial<Omit<ProductPackFormat, "schema" | "majorVersions">> & {
  majorVersions?: unknown;
  majorVersion?: unknown;
  replace?: boolean;
};

/** Removes an entry again; answers whether it was still there. */
type Remove = () => boolean;

/** Whose the program's own entries are. */
export const CORE = "core";

const channels = new Map<string, ProductPackChannel>();
const formats = new Map<string, ProductPackFormat>();
let revision = 0;

export function registerProductPackChannel(
  id: string,
  validate: ValidateChannel,
  { label, owner, version, replace }: ChannelOptions = {},
): Remove {
  const channelId = cleanId(id);
  if (!isValidId(channelId)) throw new Error("ProductPack channel id is invalid.");
  if (typeof validate !== "function") throw new Error("ProductPack channel validator must be a function.");
  if (channels.has(channelId) && !replace) {
    throw new Error(`ProductPack channel "${channelId}" is already registered.`);
  }
  return enter(channels, channelId, {
    id: channelId,
    validate,
    label: label || channelId,
    ...registered(owner, version),
  });
}

export function getProductPackChannel(id: string): ProductPackChannel | undefined {
  return channels.get(cleanId(id));
}

/** In the order in which they were registered. */
export function listProductPackChannels(): Omit<ProductPackChannel, "validate">[] {
  return [...channels.values()].map(({ validate, ...channel }) => channel);
}

export function registerProductPackFormat(
  schema: string,
  { majorVersions, majorVersion = 1, owner, version, validate, replace }: FormatOptions,
): Remove {
  const formatSchema = cleanId(schema);
  if (!isValidId(formatSchema)) throw new Error("ProductPack schema is invalid.");
  const accepted = readMajorVersions(Array.isArray(majorVersions) ? majorVersions : [majorVersion]);
  if (accepted.length === 0) throw new Error("ProductPack format must support at least one major version.");
  if (formats.has(formatSchema) && !replace) {
    throw new Error(`ProductPack format "${formatSchema}" is already registered.`);
  }
  return enter(formats, formatSchema, {
    schema: formatSchema,
    majorVersions: accepted,
    validate: validate ?? null,
    ...registered(owner, version),
  });
}

export function getProductPackFormat(schema: string): ProductPackFormat | undefined {
  return formats.get(cleanId(schema));
}

export function listProductPackFormats(): Omit<ProductPackFormat, "validate">[] {
  return [...formats.values()].map(({ validate, ...format }) => format);
}

/** Removes all that a plug-in has brought. The program's own entries stay. */
export function unregisterProductPackOwner(owner: string): { channels: number; formats: number } {
  const name = owner.trim();
  const removed = { channels: removeOwned(channels, name), formats: removeOwned(formats, name) };
  if (removed.channels + removed.formats > 0) revision++;
  return removed;
}

/** Another number after each change of what is registered. */
export function getProductPackRegistryRevision(): number {
  return revision;
}

function enter<Entry>(table: Map<string, Entry>, id: string, entry: Entry): Remove {
  table.set(id, entry);
  revision++;
  return () => {
    const wasThere = table.delete(id);
    if (wasThere) revision++;
    return wasThere;
  };
}

function removeOwned(table: Map<string, Registered>, owner: string): number {
  if (owner === CORE) return 0;
  const ids = [...table].filter(([, entry]) => entry.owner === owner).map(([id]) => id);
  for (const id of ids) table.delete(id);
  return ids.length;
}

function registered(owner = CORE, version = "1.0.0"): Registered {
  return { owner: owner || CORE, version: version || "1.0.0" };
}

function readMajorVersions(values: readonly unknown[]): number[] {
  return [...new Set(values.map(Number))].filter((version) => Number.isInteger(version) && version >= 0);
}

function cleanId(id: string): string {
  return String(id ?? "")
    .trim()
    .toLowerCase();
}

function isValidId(id: string): boolean {
  return /^[a-z0-9][a-z0-9._-]{0,127}$/.test(id);
}
