/*
 * Picks one of the downloaded files as the product's cover and asks the program to set it. Nothing
 * is thrown when the tool call fails: each outcome comes back as a CoverResult, with a reason if
 * the program wasn't asked and an error if the call failed.
 */
import { type CollectorApi, toolResult } from "../collector-api.ts";

/** A file that was downloaded into the product. */
export interface AttachedFile {
  name?: string;
  localName?: string | null;
  role?: string;
  kind?: string;
}

/** What the program answers, or why it wasn't asked. */
export interface CoverResult {
  ok: boolean;
  skipped?: boolean;
  reason?: string;
  error?: string;
  [member: string]: unknown;
}

const PICTURE = /\.(png|jpe?g|webp|gif|svg)$/i;
/**
 * The formats preferred for a cover; GIF and SVG serve only when none of these is there.
 */
const PHOTO = /\.(png|jpe?g|webp)$/i;

/** Has the product show its main picture, unless it has a cover already. */
export async function setProductCoverFromMainImage(
  { agent }: Pick<CollectorApi, "agent">,
  assetId: string,
  files: readonly AttachedFile[] = [],
): Promise<CoverResult> {
  if (files.length === 0) return { ok: false, skipped: true, reason: "no_attached_media" };
  // A file may be chosen by its `name` alone; without a `localName` the tool can't be told which
  // file to take, so the cover is skipped.
  const localName = chooseCoverFile(files)?.localName;
  if (!localName) return { ok: false, skipped: true, reason: "no_downloaded_image" };
  try {
    const answer = await agent.callTool("asset.product.set_cover_from_file", { assetId, localName, replace: false });
    // An answer without a result counts as success.
    return toolResult<CoverResult>(answer) ?? { ok: true };
  } catch (error) {
    return { ok: false, error: (error as Error).message };
  }
}

export function chooseCoverFile(files: readonly AttachedFile[]): AttachedFile | undefined {
  // The kind can rule a file out, but a missing kind doesn't; the extension must fit in either
  // case.
  const pictures = files.filter((file) => !/^(video|document)$/i.test(file.kind ?? "") && PICTURE.test(nameOf(file)));
  const photos = pictures.filter((file) => PHOTO.test(nameOf(file)));
  const isMain = ({ role }: AttachedFile) => role === "main_image";
  return photos.find(isMain) ?? photos[0] ?? pictures.find(isMain) ?? pictures[0];
}

function nameOf({ localName, name }: AttachedFile): string {
  return localName || name || "";
}
