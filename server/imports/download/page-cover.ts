import { open } from "node:fs/promises";
import { join } from "node:path";
import type { OutboundHttp } from "../../core/outbound-http.ts";
import { whenScanned } from "../../files/held-files.ts";
import type { AtomicImportWriter } from "../../files/import-atomic-writer.ts";
import { detectRemoteImageFormat } from "../../formats/file-signatures.ts";
import { pictureExtension } from "../remote/remote-names.ts";

interface CoverServices {
  DIRS: { covers: string };
  downloadToFile: OutboundHttp["downloadToFile"];
}

const MAX_COVER_BYTES = 8 * 1024 * 1024;
/** The user waits for the asset, which can do without. */
const MAX_DURATION_MS = 10_000;
const SIGNATURE_BYTES = 512;
/** A page may name any address as its picture, also one that only this computer can reach. */
const OWN_NETWORK = /^(?:localhost$|\[?::1\]?$|10\.|127\.|192\.168\.|172\.(?:1[6-9]|2\d|3[01])\.)/;

/** Stages the picture of a web page as the cover of a new asset, and answers its name; null when there is none to be had. */
export async function stagePageCover(
  { DIRS, downloadToFile }: CoverServices,
  writer: AtomicImportWriter,
  assetId: string,
  address: unknown,
): Promise<string | null> {
  const url = safeBrowserCoverUrl(address);
  if (!url) return null;
  const name = assetId + pictureExtension(url);
  const path = join(DIRS.covers, name);
  try {
    const staged = writer.stageFile(path);
    await downloadToFile(url, staged, {
      retries: 0,
      maxBytes: MAX_COVER_BYTES,
      signal: AbortSignal.timeout(MAX_DURATION_MS),
      outsideOnly: true,
      validateUrl: (hop) => void assertSafeBrowserCoverUrl(hop),
    });
    if (await isPicture(staged)) return name;
  } catch {
    // The asset comes without it, and gets a cover from its files.
  }
  writer.discard(path);
  return null;
}

export function safeBrowserCoverUrl(value: unknown): string | null {
  try {
    return assertSafeBrowserCoverUrl(value);
  } catch {
    return null;
  }
}

function assertSafeBrowserCoverUrl(value: unknown): string {
  const url = new URL(String(value ?? ""));
  if (!/^https?:$/.test(url.protocol)) throw new Error("Cover URL must use HTTP(S).");
  if (OWN_NETWORK.test(url.hostname.toLowerCase())) throw new Error("Cover URL host is not allowed.");
  return url.href;
}

/** A drawing made of text would be served under the name of a photo, and never show. */
async function isPicture(path: string): Promise<boolean> {
  const file = await whenScanned(() => open(path));
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(SIGNATURE_BYTES), 0, SIGNATURE_BYTES, 0);
    return !["", "svg"].includes(detectRemoteImageFormat(buffer.subarray(0, bytesRead)));
  } finally {
    await file.close();
  }
}
