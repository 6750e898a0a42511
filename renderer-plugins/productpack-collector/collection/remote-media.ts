/*
 * Names a product's media and has the program download them into the product. Items without a web
 * address are skipped, addresses outside the manifest's domains are refused, and the rest go out
 * in a single request. Refusals and failures end up in the result's error list, so the caller can
 * carry on with the files that did arrive.
 */
import { isAdmittedAddress } from "../../shared/admitted-address.ts";
import type { CollectorApi } from "../collector-api.ts";
import { networkAccess } from "../manifest.json";
import type { MediaItem } from "../readers/reader-result.ts";
import { parseAddress } from "../text/addresses.ts";
import type { AttachedFile } from "./product-cover.ts";

export interface AttachResult {
  /** All items. */
  requested: number;
  /** Those that have an address on the web. */
  attempted: number;
  attached: number;
  /**
   * Attempted less attached, so refused addresses count here, but skipped items don't.
   */
  failed: number;
  skipped: number;
  files: AttachedFile[];
  /**
   * A text concerns the download as a whole, a record a single file.
   */
  errors: (string | { name: string; error: string })[];
}

/** Has the program download a product's pictures, videos and documents. Whatever fails is told by the result. */
export async function attachRemoteMedia(
  { models }: Pick<CollectorApi, "models">,
  assetId: string,
  media: readonly MediaItem[] = [],
): Promise<AttachResult> {
  // Files are described before they are filtered, so each number stays the item's place in the
  // whole list: if the first item is skipped, the second is still "02".
  const files = media.map(describeFile).filter(({ url }) => /^https?:\/\//i.test(url));
  const { attached, errors } = files.length > 0 ? await download() : { attached: [], errors: [] };
  return {
    requested: media.length,
    attempted: files.length,
    attached: attached.length,
    failed: Math.max(0, files.length - attached.length),
    skipped: media.length - files.length,
    files: attached,
    errors,
  };

  async function download(): Promise<{ attached: AttachedFile[]; errors: AttachResult["errors"] }> {
    if (!assetId) return { attached: [], errors: ["Remote media download is unavailable."] };
    // A single foreign address would have the program refuse them all.
    const admitted = files.filter(isAdmitted);
    const refusals = files
      .filter((file) => !isAdmitted(file))
      .map(({ filename, url }) => ({ name: filename, error: `The collector may not load ${url}` }));
    // With nothing admitted the program isn't asked at all.
    if (admitted.length === 0) return { attached: [], errors: refusals };
    try {
      const answer = (await models.downloadRemoteFiles(assetId, admitted)) as {
        files?: AttachedFile[];
        errors?: AttachResult["errors"];
      };
      return { attached: answer.files ?? [], errors: [...refusals, ...(answer.errors ?? [])] };
    } catch (error) {
      // A failed request loses its files, but the refusals found before it are still told.
      return { attached: [], errors: [...refusals, (error as Error).message] };
    }
  }
}

function isAdmitted({ url }: { url: string }): boolean {
  return isAdmittedAddress(url, networkAccess.allowedDomains);
}

function describeFile(item: MediaItem, index: number) {
  const url = item.url || item.path || "";
  return {
    url,
    filename: nameFile(item, url, index),
    id: item.id || `media_${index + 1}`,
    role: item.role || "",
    kind: item.kind || "image",
    source: item.source || "",
  };
}

/** A name such as "01_main_image_media_1.jpg", by which the files of a product stand in the order of its page. */
function nameFile(item: MediaItem, url: string, index: number): string {
  const place = `media_${index + 1}`;
  const lastSegment = parseAddress(url)?.pathname.split("/").at(-1) ?? "";
  // The item's own name comes before the address, then the kind decides, and ".jpg" is the last
  // resort.
  const extension = extensionOf(item.name) || extensionOf(lastSegment) || EXTENSION_OF_KIND[item.kind ?? ""] || ".jpg";
  const role = plain(item.role || "media").slice(0, 32);
  // The extension goes first, as `plain` would turn its dot into an underscore. Runs of
  // underscores shrink to one before the cut at 72 characters. An id such as ".jpg" leaves
  // nothing, and then the item's place is used.
  const stem = plain((item.id || item.name || lastSegment || place).replace(/\.[^.]*$/, ""))
    .replace(/_+/g, "_")
    .slice(0, 72);
  return `${String(index + 1).padStart(2, "0")}_${role}_${stem || place}${extension}`;
}

const EXTENSION_OF_KIND: Record<string, string> = { video: ".mp4", document: ".pdf" };
/**
 * Only these endings count, so a page address ending in ".php" yields no extension.
 */
const EXTENSION = /\.(?:png|jpe?g|webp|gif|svg|mp4|webm|mov|pdf|docx?|xlsx?|csv|txt)$/i;

function extensionOf(name = ""): string {
  // "Photo.JPEG?w=200" loses its query, matches ".JPEG" and comes out as ".jpg".
  const written = name.split("?", 1)[0]?.match(EXTENSION)?.[0].toLowerCase() ?? "";
  return written === ".jpeg" ? ".jpg" : written;
}

function plain(text: string): string {
  // `\w` covers only ASCII letters, digits and the underscore: "Grün 1" becomes "Gr_n_1".
  return text.replace(/[^\w-]/g, "_");
}
