import { statSync } from "node:fs";
import { open } from "node:fs/promises";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { matchesDomainPattern } from "../../../common/plugin-platform.ts";
import type { OutboundHttp } from "../../core/outbound-http.ts";
import { removeWhenFree, whenScanned } from "../../files/held-files.ts";
import { detectRemoteImageFormat } from "../../formats/file-signatures.ts";
import type { RemoteFileRequest } from "./remote-asset-request.ts";
import { isRemoteImageFilename } from "./remote-names.ts";

export type DownloadLibrary = Pick<OutboundHttp, "downloadToFile">;

/** Readers of PDF files look for the signature here: some producers put something before it. */
const HEAD_BYTES = 1024;

/** Throws unless the plug-in's manifest lets it load from the address. */
export function assertPluginRemoteUrl(url: string, allowedDomains: readonly string[]): URL {
  if (!URL.canParse(url)) throw new Error("Invalid remote asset URL.");
  const address = new URL(url);
  if (address.protocol !== "https:") throw new Error("Remote asset imports require HTTPS URLs.");
  if (!allowedDomains.some((pattern) => matchesDomainPattern(address.hostname, pattern))) {
    throw new Error(`Remote asset host "${address.hostname}" is not allowed by this plugin's manifest.`);
  }
  return address;
}

/** Downloads a file of an asset, and answers its size. */
export async function downloadRemoteFile(
  { downloadToFile }: DownloadLibrary,
  { url, kind }: RemoteFileRequest,
  path: string,
  allowedDomains: readonly string[],
): Promise<number> {
  await downloadToFile(url, path, { retries: 2, validateUrl: only(allowedDomains) });
  const { size } = statSync(path);
  if (kind === "print_profile" && size === 0) throw new Error("The downloaded print profile is empty.");
  return size;
}

/** Downloads a cover or a picture; false when there is none to be had, which fails no import. */
export async function downloadPicture(
  { downloadToFile }: DownloadLibrary,
  url: string,
  path: string,
  allowedDomains: readonly string[],
): Promise<boolean> {
  try {
    await downloadToFile(url, path, { retries: 0, validateUrl: only(allowedDomains) });
    // A page that says "not found" would keep the asset from getting a cover of its own.
    if (detectRemoteImageFormat(await readHead(path))) return true;
  } catch {
    // Whatever is wrong with it, the asset does without.
  }
  removeWhenFree(path);
  return false;
}

/** Shops and model sites like to answer a web page in place of a missing file: throws for one that is to be something else. */
export async function refuseWebPage(path: string, { kind, name }: RemoteFileRequest, localName: string): Promise<void> {
  const head = await readHead(path);
  const names = [localName, name];
  const isToBeImage = kind?.toLowerCase() === "image" || names.some(isRemoteImageFilename);
  if (isToBeImage && !detectRemoteImageFormat(head)) {
    throw new Error("Downloaded image is not a displayable image file");
  }
  if (names.some((one) => /^[^?]*\.pdf(\?|$)/i.test(one)) && !head.includes("%PDF-")) {
    throw new Error("Downloaded document is not a PDF file");
  }
}

/** The file as the asset lists it, but for its place and size. */
export function describeRemoteFile({ name, id, role, kind, source }: RemoteFileRequest): AssetFileEntry {
  return {
    name,
    url: null,
    ...(id && { mediaId: id }),
    ...(role && { role }),
    ...(kind && { kind }),
    ...(source && { source }),
  };
}

/** Asked for every redirect too. */
function only(allowedDomains: readonly string[]) {
  return (url: string) => void assertPluginRemoteUrl(url, allowedDomains);
}

async function readHead(path: string): Promise<Buffer> {
  const file = await whenScanned(() => open(path));
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}
