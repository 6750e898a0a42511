import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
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

/** No real file is larger, and its whole content has to fit into memory. */
const MAX_ENTRY_BYTES = 1024 * 1024 * 1024;

/** The files inside the library's archives, one by one. */
export function registerZipEntryRoutes(app: Express, ctx: Context): void {
  app.get(
    "/api/zip-entry",
    ctx.localOnly,
    withoutLogRow(async ({ query }, res) => {
      const { entryName, content } = await readEntry(query.path, {
        noAddress: "Invalid path (missing ::)",
        noEntry: "Entry not found in ZIP",
      });
      res.writeHead(200, {
        "Content-Type": CONTENT_TYPES[extensionOf(entryName)] ?? "application/octet-stream",
        "Content-Disposition": `inline; ${filenameHint(baseNameOf(entryName))}`,
        "Content-Length": content.length,
        "Cache-Control": "private, max-age=3600",
      });
      res.end(content);
    }),
  );

  app.post(
    "/api/zip-entry/extract",
    ctx.localOnly,
    withoutLogRow(async ({ body, query }, res) => {
      const member = await readEntry(body.path ?? query.path, {
        noAddress: "Invalid path",
        noEntry: "Entry not found",
      });
      res.json({ tempPath: writeDragFile(member, member.content) });
    }),
  );

  async function readEntry(address: unknown, refusals: { noAddress: string; noEntry: string }) {
    if (typeof address !== "string" || !isArchiveAddress(address)) throw new Failure(400, refusals.noAddress);
    const member = findArchive(address, ctx);
    const entry = (await getCachedZip(member.archivePath)).find(member.entryName);
    if (!entry) throw new Failure(404, refusals.noEntry);
    return { ...member, content: await entry.read(MAX_ENTRY_BYTES) };
  }
}

/** From the last dot on, also where nothing stands before it. */
function extensionOf(name: string): string {
  return name.slice(name.lastIndexOf(".")).toLowerCase();
}
