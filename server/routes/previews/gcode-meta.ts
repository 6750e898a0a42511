/*
 * Answers the embedded thumbnail and the print details of a G-code file in the downloads folder.
 * Both routes resolve the path, look in their cache under the file's modification time, and read
 * the header when nothing fitting is kept.
 */
import { statSync } from "node:fs";
import type { Express, Request } from "express";
import { Failure } from "../../../common/failure.ts";
import { createParseCache } from "../../files/parse-cache.ts";
import { bestThumbnail, extractMeta, type GcodeMeta, readHeaderChunk } from "../../formats/gcode-header.ts";
import { findDownload, isArchiveAddress } from "../../formats/preview-source.ts";
import type { RouteContext } from "../../route-context.ts";
import { queryText } from "../query-values.ts";
import { withoutLogRow } from "../without-log-row.ts";

/** What slicers write into the head of a G-code file. */
export function registerGcodeRoutes(app: Express, { DIRS }: Pick<RouteContext, "DIRS">): void {
  const thumbnails = createParseCache<Buffer>();
  const metadata = createParseCache<{ ok: true; meta: GcodeMeta }>();

  app.get(
    "/api/gcode-thumb",
    withoutLogRow(async (req, res) => {
      const path = await resolveGcodePath(req);
      // The time is taken before the file is read. If the file changes in between, the result is
      // kept under the old time and the next request reads anew.
      const { mtimeMs } = statSync(path);
      // A file without a picture throws here, before anything is stored, so the next request
      // searches it again.
      const picture = thumbnails.get(path, mtimeMs) ?? readThumbnail(path);
      thumbnails.set(path, mtimeMs, picture);
      res.type("image/png").send(picture);
    }),
  );

  app.get(
    "/api/gcode-meta",
    withoutLogRow(async (req, res) => {
      const path = await resolveGcodePath(req);
      const { mtimeMs } = statSync(path);
      const body = metadata.get(path, mtimeMs) ?? { ok: true, meta: extractMeta(readHeaderChunk(path)) };
      metadata.set(path, mtimeMs, body);
      res.json(body);
    }),
  );

  // An archive address is refused before any lookup; the ending is judged on the path that was
  // found, so a missing file gives 404 first.
  async function resolveGcodePath({ query }: Request): Promise<string> {
    const requested = queryText(query, "path") ?? "";
    if (isArchiveAddress(requested)) throw new Failure(400, "zip-nested gcode not supported");
    const path = await findDownload(requested, { DIRS });
    if (!/\.(gcode|gco)$/i.test(path)) throw new Failure(400, "Not a G-code file");
    return path;
  }
}

function readThumbnail(path: string): Buffer {
  const thumbnail = bestThumbnail(readHeaderChunk(path));
  if (!thumbnail) throw new Failure(404, "No embedded thumbnail found");
  return Buffer.from(thumbnail.base64, "base64");
}
