/*
 * Serves PSD and EXR files of the downloads folder as PNG, with one route for each format. A
 * request resolves its path, then gives the file with its time and size to the route's converter,
 * along with a signal for when the answer closes.
 */
import { statSync } from "node:fs";
import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { findDownload, isArchiveAddress } from "../../formats/preview-source.ts";
import { createPreviewConverter } from "../../previews/converters/convert-for-preview.ts";
import type { RouteContext } from "../../route-context.ts";
import { queryText } from "../query-values.ts";
import { withoutLogRow } from "../without-log-row.ts";
import { endOfAnswer } from "./end-of-answer.ts";

/** Pictures that no browser can show, as PNG in their full size. */
export function registerImageConvertRoutes(app: Express, ctx: Pick<RouteContext, "DIRS">): void {
  for (const format of ["psd", "exr"] as const) {
    // One converter per route, made outside the handler so that requests can share its results.
    const convertForPreview = createPreviewConverter();
    app.get(
      `/api/${format}-preview`,
      withoutLogRow(async ({ query }, res) => {
        // Taken before the first await, or a connection closed during the lookup would go
        // unnoticed.
        const hasLeft = endOfAnswer(res);
        const path = await resolvePlainPath(queryText(query, "path") ?? "", `.${format}`);
        const { mtimeMs: modifiedMs, size: sizeBytes } = statSync(path);
        const png = await convertForPreview(format, { path, key: path, modifiedMs, sizeBytes }, hasLeft);
        res.type("image/png").end(png);
      }),
    );
  }

  // Refuses archive addresses before touching the disk. The ending must be passed in lower case,
  // as only the path is lowered.
  async function resolvePlainPath(requested: string, ending: string): Promise<string> {
    if (isArchiveAddress(requested)) throw new Failure(400, "zip-nested files not supported for this format");
    const path = await findDownload(requested, ctx);
    if (!path.toLowerCase().endsWith(ending)) throw new Failure(400, "Wrong file type for this endpoint");
    return path;
  }
}
