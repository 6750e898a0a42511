import type { OutgoingHttpHeaders } from "node:http";
import { pipeline } from "node:stream/promises";
import type { Express, Response } from "express";
import { Failure } from "../../../common/failure.ts";
import { requireDeclaredSize } from "../../files/archive-reader.ts";
import { baseNameOf, writeDragFile } from "../../formats/drag-file.ts";
import { findArchive, isArchiveAddress } from "../../formats/preview-source.ts";
import { getCachedZip } from "../../formats/zip-cache.ts";
import type { RouteContext } from "../../route-context.ts";
import { filenameHint } from "../filename-hint.ts";
import { withoutLogRow } from "../without-log-row.ts";

type Context = Pick<RouteContext, "localOnly" | "DATA_DIR" | "DIRS">;

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  ".stl": "model/stl",
  ".3mf": "model/3mf",
  ".obj": "text/plain",
  ".pdf": "application/pdf",
  ".png": "image/png",
  ".jpg": "image/jpeg",
};

/** No real file is larger, but a hostile one of a few megabytes could fill the disk. */
const MAX_ENTRY_BYTES = 1024 * 1024 * 1024;

/** The files inside the library's archives, one by one. */
export function registerZipEntryRoutes(app: Express, ctx: Context): void {
  app.get(
    "/api/zip-entry",
    ctx.localOnly,
    withoutLogRow(async ({ query }, res) => {
      const { entryName, entry } = await findEntry(query.path, {
        noAddress: "Invalid path (missing ::)",
        noEntry: "Entry not found in ZIP",
      });
      await sendPieces(res, entry.streamAsDeclared(), {
        "Content-Type": CONTENT_TYPES[extensionOf(entryName)] ?? "application/octet-stream",
        "Content-Disposition": `inline; ${filenameHint(baseNameOf(entryName))}`,
        "Content-Length": entry.expandedBytes,
        "Cache-Control": "private, max-age=3600",
      });
    }),
  );

  app.post(
    "/api/zip-entry/extract",
    ctx.localOnly,
    withoutLogRow(async ({ body, query }, res) => {
      const { entry, ...member } = await findEntry(body.path ?? query.path, {
        noAddress: "Invalid path",
        noEntry: "Entry not found",
      });
      requireDeclaredSize(entry, MAX_ENTRY_BYTES);
      res.json({ tempPath: await writeDragFile(member, entry.streamAsDeclared()) });
    }),
  );

  async function findEntry(address: unknown, refusals: { noAddress: string; noEntry: string }) {
    if (typeof address !== "string" || !isArchiveAddress(address)) throw new Failure(400, refusals.noAddress);
    const member = findArchive(address, ctx);
    const entry = (await getCachedZip(member.archivePath)).find(member.entryName);
    if (!entry) throw new Failure(404, refusals.noEntry);
    return { ...member, entry };
  }
}

/** A small archive can hold a gigabyte: what isn't taken yet isn't unpacked either. */
async function sendPieces(res: Response, content: AsyncIterable<Buffer>, headers: OutgoingHttpHeaders): Promise<void> {
  const pieces = content[Symbol.asyncIterator]();
  try {
    const first = await pieces.next(); // a small one is whole by then: when it is damaged, the answer can still say so
    res.writeHead(200, headers);
    const all = async function* () {
      if (!first.done) yield first.value;
      yield* { [Symbol.asyncIterator]: () => pieces };
    };
    // What proves damaged later is broken off, so that nobody takes it for whole. Whoever leaves needs no answer.
    await pipeline(all, res).catch(() => {});
  } finally {
    await pieces.return?.(); // whoever leaves before the second piece would else leave the archive open
  }
}

/** From the last dot on, also where nothing stands before it. */
function extensionOf(name: string): string {
  return name.slice(name.lastIndexOf(".")).toLowerCase();
}
