import { join } from "node:path";
import type { OutboundHttp } from "../../core/outbound-http.ts";
import { replaceFile } from "../../files/replace-file.ts";

/** The picture that somebody gives a new asset; the data comes before the address. */
export interface GivenCover {
  coverDataUrl?: string;
  coverUrl?: string;
}

export interface CoverServices {
  DIRS: { covers: string };
  downloadToFile: OutboundHttp["downloadToFile"];
}

const DATA_URL_PREFIX = /^data:image\/[\w.+-]+;base64,/;

/** Stores the cover of an asset that is being made, and answers its file name. */
export async function storeFirstCover(
  { DIRS, downloadToFile }: CoverServices,
  assetId: string,
  { coverDataUrl, coverUrl }: GivenCover,
): Promise<string | null> {
  try {
    if (coverDataUrl) {
      const name = `${assetId}.png`;
      replaceFile(join(DIRS.covers, name), Buffer.from(coverDataUrl.replace(DATA_URL_PREFIX, ""), "base64"));
      return name;
    }
    if (coverUrl) {
      const name = assetId + extensionOf(coverUrl);
      await downloadToFile(coverUrl, join(DIRS.covers, name), { retries: 0 });
      return name;
    }
  } catch {
    // An asset can do without a cover, and gets one from its first file.
  }
  return null;
}

/** Some addresses go on behind the extension ("a.jpg!small"); a name with such signs couldn't be removed again. */
function extensionOf(url: string): string {
  const lastSegment = new URL(url).pathname.split("/").pop()!;
  return /\.\w+(?=[^.]*$)/.exec(lastSegment)?.[0] ?? ".jpg";
}
