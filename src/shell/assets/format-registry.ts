import { ALL_ASSET_TYPES, type AssetType, fileToType } from "../../../common/asset-types.ts";
import {
  capabilityForFilename,
  extensionFrom,
  FORMAT_CAPABILITIES,
  type FormatCapability,
  isPreviewableExtension,
  type PreviewKind,
} from "../../../common/format-capabilities.ts";

/** What the table of formats says about one extension. */
type FormatEntry = Readonly<FormatCapability>;

export const formatEntries: readonly FormatEntry[] = FORMAT_CAPABILITIES;
export const formatRegistry: ReadonlyMap<string, FormatEntry> = new Map(
  formatEntries.map((entry) => [entry.extension, entry]),
);

/** The 3D formats that the viewer answers for, if only with a hint on how to export them. */
export const previewable3dExtensions: ReadonlySet<string> = new Set(
  extensionsOf((entry) => entry.assetType === "3d_model" && entry.viewer !== "none"),
);
/** Those that it really draws. */
export const viewable3dExtensions: ReadonlySet<string> = new Set(
  extensionsOf(({ assetType, viewer }) => assetType === "3d_model" && viewer !== "none" && viewer !== "hint"),
);

export const assetTypeList: readonly AssetType[] = ALL_ASSET_TYPES;

/** The extension of a file name, or an extension itself, in the table's letters. */
export const normalizeExtension: (name?: string) => string = extensionFrom;
export const formatForName: (name: string) => FormatEntry | null = capabilityForFilename;
export const hasViewerRoute: (name: string) => boolean = isPreviewableExtension;
export const assetTypeForName: (name: string) => AssetType = fileToType;

export function isPreviewable3dExtension(name: string): boolean {
  return previewable3dExtensions.has(normalizeExtension(name));
}
export const isPreviewable3dName = isPreviewable3dExtension;

export type RouteField = "viewer" | "thumbnail";
export interface HandlerRegistration<Handler> {
  route: PreviewKind;
  handler: Handler;
}
/** Who shows a format, or makes its thumbnail, by extension. */
export type HandlerRegistry<Handler> = ReadonlyMap<string, HandlerRegistration<Handler>>;

export function handlerForFormat<Handler>(
  entry: FormatEntry | null | undefined,
  registry: HandlerRegistry<Handler>,
  field: RouteField,
): Handler | undefined {
  if (!entry || entry[field] === "none") return undefined;
  const registration = registry.get(entry.extension);
  if (registration?.route !== entry[field]) return undefined;
  return typeof registration.handler === "function" ? registration.handler : undefined;
}

/** Whether a registry serves exactly the table's 3D formats, each by the route that the table names. */
export function registryMatchesFormats<Handler>(
  entries: readonly FormatEntry[],
  registry: HandlerRegistry<Handler>,
  field: RouteField,
  approves: (entry: FormatEntry, registration: HandlerRegistration<Handler>) => boolean = () => true,
): boolean {
  const required = entries.filter((entry) => entry.assetType === "3d_model" && entry[field] !== "none");
  // With as many registrations as required entries, and one for each of those, there can be no other.
  const hasHandler = (entry: FormatEntry) =>
    handlerForFormat(entry, registry, field) !== undefined && approves(entry, registry.get(entry.extension)!);
  return registry.size === required.length && required.every(hasHandler);
}

function extensionsOf(isWanted: (entry: FormatEntry) => boolean): string[] {
  return formatEntries.filter(isWanted).map((entry) => entry.extension);
}
