/*
 * Registers the routes that turn CAD, AMF, DXF and PLT files into previews, list a ZIP archive,
 * and run outside converters on an asset's file. A preview request first settles format and
 * ending, then resolves the path to a plain file or an archive entry, and hands that to the
 * route's converter together with a signal that fires when the answer closes. Refusals are thrown
 * as failures with a status.
 */
import { statSync } from "node:fs";
import type { Express, Request } from "express";
import { Failure } from "../../../common/failure.ts";
import { convertAssetFile } from "../../assets/files/outside-conversion.ts";
import { findArchive, findDownload, isArchiveAddress } from "../../formats/preview-source.ts";
import { getCachedZip } from "../../formats/zip-cache.ts";
import {
  type ConvertibleFormat,
  createPreviewConverter,
  type PreviewSource,
} from "../../previews/converters/convert-for-preview.ts";
import { OUTSIDE_CONVERTERS } from "../../previews/converters/outside-converters.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";
import { queryText } from "../query-values.ts";
import { withoutLogRow } from "../without-log-row.ts";
import { endOfAnswer } from "./end-of-answer.ts";

type Context = Pick<RouteContext, "db" | "DATA_DIR" | "DIRS" | "getModelById" | "syncModelFile">;

/**
 * Keys are extensions in lower case without the dot. A Map finds nothing under names such as
 * "constructor", which a plain object would inherit.
 */
const CAD_FORMATS: ReadonlyMap<string, ConvertibleFormat> = new Map([
  ["step", "step"],
  ["stp", "step"],
  ["igs", "iges"],
  ["iges", "iges"],
  ["fcstd", "fcstd"],
  ["3dm", "3dm"],
]);

/** What the page shows of the formats that only the server can read, and what other programs make of files. */
export function registerCadConvertRoutes(app: Express, ctx: Context): void {
  servePreview("/api/amf-mesh", "application/json", () => ["amf", ".amf"]);
  servePreview("/api/cad-mesh", "application/json", (path) => {
    // Takes what follows the last dot: "a.b.STP" gives "stp". A path without a dot gives the empty
    // string, which is no key of the map and is refused.
    const extension = /\.([^.]*)$/.exec(path)?.[1]?.toLowerCase() ?? "";
    const format = CAD_FORMATS.get(extension);
    if (!format) throw new Failure(400, "Unsupported extension for /api/cad-mesh");
    return [format, `.${extension}`];
  });

  for (const [name, converter] of Object.entries(OUTSIDE_CONVERTERS)) {
    app.post(
      `/api/cad-convert/${name}`,
      withoutLogRow(async ({ body }, res) => {
        const modelId = bodyText(body, "modelId");
        if (!modelId) throw new Failure(400, "modelId required");
        res.json({ ok: true, file: await convertAssetFile(ctx, modelId, converter, `plugin:${name}`) });
      }),
    );
  }

  app.get(
    "/api/zip-list",
    withoutLogRow(async ({ query }, res) => {
      const path = await findDownload(queryText(query, "path") ?? "", ctx);
      // Checked after the lookup, so a missing file is reported as such whatever its ending.
      if (!hasEnding(path, ".zip")) throw new Failure(400, "Only .zip is supported");
      const { entries } = await getCachedZip(path);
      res.json({
        entries: entries.map(({ name, expandedBytes, isDirectory }) => ({ name, size: expandedBytes, isDirectory })),
      });
    }),
  );

  servePreview("/api/dxf-svg", "image/svg+xml", () => ["dxf", ".dxf"]);
  servePreview("/api/plt-svg", "image/svg+xml", () => ["plt", ".plt"]);

  /** Each family of formats keeps its own latest results. */
  function servePreview(
    route: string,
    contentType: string,
    chooseFormat: (path: string) => readonly [format: ConvertibleFormat, ending: string],
  ): void {
    // Made once when the route is registered. Inside the handler it would be new for each request,
    // and neither results nor running conversions could be shared.
    const convertForPreview = createPreviewConverter();
    app.get(
      route,
      withoutLogRow(async (req, res) => {
        const [format, ending] = chooseFormat(queryText(req.query, "path") ?? "");
        // Has to come before the first await: a listener added after the connection has closed
        // would miss the event.
        const hasLeft = endOfAnswer(res);
        const preview = await convertForPreview(format, await resolveRequestedFile(req, ctx, ending), hasLeft);
        res.type(contentType).end(preview);
      }),
    );
  }
}

/** A file of the downloads folder, or one in an archive. */
async function resolveRequestedFile(
  { query }: Request,
  ctx: Pick<Context, "DATA_DIR" | "DIRS">,
  ending: string,
): Promise<PreviewSource> {
  const requested = queryText(query, "path") ?? "";
  if (!isArchiveAddress(requested)) {
    const path = await findDownload(requested, ctx);
    if (!hasEnding(path, ending)) throw new Failure(400, `Not a ${ending} file`);
    const { mtimeMs: modifiedMs, size: sizeBytes } = statSync(path);
    return { path, key: path, modifiedMs, sizeBytes };
  }
  // Finding the archive comes first, then the entry's ending, and the archive is read last, so a
  // wrong ending is refused without opening it.
  const { archivePath, entryName } = findArchive(requested, ctx);
  if (!hasEnding(entryName, ending)) throw new Failure(400, `Entry is not a ${ending} file`);
  const entry = (await getCachedZip(archivePath)).find(entryName);
  if (!entry) throw new Failure(404, "Entry not found in ZIP");
  // The archive's time stands for the entry's, so rewriting the archive renews the previews of all
  // its entries.
  const { mtimeMs: modifiedMs } = statSync(archivePath);
  // The key is the full address, since entries of one archive share its path and time and would
  // otherwise be confused.
  return { path: archivePath, entry: entryName, key: requested, modifiedMs, sizeBytes: entry.expandedBytes };
}

/**
 * Just the path is lowered, so `ending` must be given in lower case.
 */
function hasEnding(path: string, ending: string): boolean {
  return path.toLowerCase().endsWith(ending);
}
