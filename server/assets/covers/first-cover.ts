import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { OutboundHttp } from "../../core/outbound-http.ts";
import type { AtomicImportWriter } from "../../files/import-atomic-writer.ts";

/** The picture that somebody gives a new asset; the data comes before the address. */
export interface GivenCover {
  coverDataUrl?: string;
  coverUrl?: string;
}

export interface CoverServices {
  DIRS: { covers: string };
  downloadToFile: OutboundHttp["downloadToFile"];
}

/** No real cover is larger. */
const MAX_COVER_BYTES = 50 * 1024 * 1024;
/** A host could else hold up the asset for ever, a byte at a time. */
const MAX_DURATION_MS = 120_000;

const DATA_URL_PREFIX = /^data:image\/[\w.+-]+;base64,/;

/** Stages the cover of an asset that is being made, and answers its file name. */
export async function stageFirstCover(
  { DIRS, downloadToFile }: CoverServices,
  writer: AtomicImportWriter,
  assetId: string,
  { coverDataUrl, coverUrl }: GivenCover,
): Promise<string | null> {
  if (coverDataUrl) {
    const picture = Buffer.from(coverDataUrl.replace(DATA_URL_PREFIX, ""), "base64");
    return stage(`${assetId}.png`, (path) => writeFile(path, picture));
  }
  if (coverUrl && URL.canParse(coverUrl)) {
    return stage(assetId + extensionOf(coverUrl), (path) =>
      // Whoever names it may have it from a web page.
      downloadToFile(coverUrl, path, {
        retries: 0,
        maxBytes: MAX_COVER_BYTES,
        signal: AbortSignal.timeout(MAX_DURATION_MS),
        outsideOnly: true,
      }),
    );
  }
  return null;

  async function stage(name: string, write: (path: string) => Promise<void>): Promise<string | null> {
    const path = join(DIRS.covers, name);
    try {
      await write(writer.stageFile(path));
      return name;
    } catch {
      writer.discard(path);
      return null; // an asset can do without a cover, and gets one from its first file
    }
  }
}

/** Some addresses go on behind the extension ("a.jpg!small"); a name with such signs couldn't be removed again. */
function extensionOf(url: string): string {
  const lastSegment = new URL(url).pathname.split("/").pop()!;
  return /^\.\w+/.exec(lastSegment.slice(lastSegment.lastIndexOf(".")))?.[0] ?? ".jpg";
}
