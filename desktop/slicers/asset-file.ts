import { relative } from "node:path";
import type { AssetFileReference } from "../../common/desktop-records.ts";
import { isPlainRecord } from "../../common/exact-record.ts";
import type { AssetRecord } from "../../server/db/asset-record.ts";
import { findOwnFile } from "../../server/files/asset-files.ts";
import { isDeviceName } from "../../server/files/device-name.ts";
import type { DesktopContext } from "../desktop-context.ts";
import type { TargetPurpose } from "../file-grants.ts";
import type { Sender } from "../toolkit/platform.ts";

export type AssetFileContext = Pick<DesktopContext, "grants" | "folders" | "isTrustedAppRenderer" | "localApiJson">;

const MODEL_NAME = /\.(stl|3mf|obj|step|stp)$/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: no volume of Windows takes them
const FORBIDDEN_IN_NAMES = /[\u0000-\u001f<>:"|?*]/;

/** The real path of the file that the page means, or null. Asks the user about a path that isn't the library's. */
export async function authorizeAssetFile(
  from: Sender,
  reference: unknown,
  purpose: TargetPurpose,
  context: AssetFileContext,
): Promise<string | null> {
  const { grants, isTrustedAppRenderer } = context;
  const path =
    typeof reference === "string"
      ? await grants.authorizeDesktopTarget(from, reference, purpose === "show" ? "any" : "file", purpose)
      : await findAssetFile(from, reference, purpose, context);
  return isTrustedAppRenderer(from) ? path : null; // the page may have been left meanwhile
}

/** A file of the library by its asset's folder and its own name. */
export function findDownload(named: unknown, folders: DesktopContext["folders"]): string | null {
  const { folder, localName } = isPlainRecord(named) ? named : {};
  if (typeof localName !== "string") return null;
  return findOwnFile(folders, { folder: typeof folder === "string" ? folder : null }, { localName, downloaded: true });
}

async function findAssetFile(
  from: Sender,
  reference: unknown,
  purpose: TargetPurpose,
  { grants, folders, localApiJson }: AssetFileContext,
): Promise<string | null> {
  if (!isAssetFileReference(reference) || !isPlainPath(reference.localName)) return null;
  const suits = (path: string) => purpose !== "model" || MODEL_NAME.test(path);
  if (!suits(reference.localName)) return null;
  const place = await findPlace(reference);
  if (!place || !isPlainPath(relative(folders.downloads, place))) return null;
  const path = await grants.authorizeDesktopTarget(from, place, "file", purpose, false);
  return path && suits(path) ? path : null;

  async function findPlace({ assetId, localName }: AssetFileReference): Promise<string | null> {
    try {
      const asset = await localApiJson<AssetRecord>("GET", `/api/models/${encodeURIComponent(assetId)}`);
      if (asset.id !== assetId) return null;
      const file = asset.files.find((file) => file.downloaded && file.localName === localName);
      return file ? findOwnFile(folders, asset, file) : null;
    } catch {
      return null; // there is no such asset
    }
  }
}

function isAssetFileReference(value: unknown): value is AssetFileReference & Record<string, unknown> {
  return isPlainRecord(value) && isTextUpTo(256, value.assetId) && isTextUpTo(4096, value.localName);
}

function isTextUpTo(maxLength: number, value: unknown): boolean {
  return typeof value === "string" && value.length > 0 && value.length <= maxLength;
}

/** Whether each part is a name that means the same file on every system. */
function isPlainPath(path: string): boolean {
  return path
    .split(/[/\\]/)
    .every((part) => part && !FORBIDDEN_IN_NAMES.test(part) && !/[. ]$/.test(part) && !isDeviceName(part));
}
