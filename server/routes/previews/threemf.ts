/*
 * Serves the parts, a converted STL file and the thumbnail of a 3MF package, and splits an asset's
 * package into STL files. The first two locate their package through findPackage, on the disk or
 * within an archive; the parts then come from a service that all requests of one registration
 * share, the STL file from a mesh job. Refusals are thrown as a Failure with their status, while
 * errors of the parts service are answered here, with their code as JSON.
 */
import { statSync } from "node:fs";
import type { Server } from "node:http";
import type { Express, Request, Response } from "express";
import { Failure } from "../../../common/failure.ts";
import { splitThreeMf } from "../../assets/files/threemf-split.ts";
import { runMeshJob } from "../../formats/mesh-jobs.ts";
import { findArchive, findDownload, isArchiveAddress } from "../../formats/preview-source.ts";
import type { PackagePlace } from "../../formats/threemf/threemf-package.ts";
import { createThreeMfPartsService } from "../../formats/threemf/threemf-parts-service.ts";
import { serverTiming } from "../../formats/threemf/threemf-parts-timing.ts";
import { extract3mfThumb } from "../../formats/threemf/threemf-thumbnail.ts";
import { getCachedZip } from "../../formats/zip-cache.ts";
import type { RouteContext } from "../../route-context.ts";
import { queryText } from "../query-values.ts";
import { withoutLogRow } from "../without-log-row.ts";
import { endOfAnswer } from "./end-of-answer.ts";

type Context = Pick<
  RouteContext,
  "db" | "DATA_DIR" | "DIRS" | "getModelById" | "syncModelFile" | "auditLog" | "writeMetadata"
>;

const EMPTY_PACKAGES = { no_model: "No 3dmodel.model found in archive", no_mesh: "No mesh data found" };

/** Failures of the parts service that aren't simply 500. */
const PARTS_STATUSES: Readonly<Record<string, number>> = { THREEMF_BUSY: 503, THREEMF_ENTRY_MISSING: 404 };

/** What the page shows of 3MF files, and what it makes of them. */
export function registerThreeMfRoutes(app: Express, ctx: Context): void {
  const partsService = createThreeMfPartsService();
  // Keeps the close listener to one per server, however many requests come, without holding the
  // server in memory.
  const knownServers = new WeakSet<Server>();

  app.get(
    "/api/3mf-parts",
    withoutLogRow(async (req, res) => {
      closeWithServer(req);
      const place = await findPackage(req, ctx);
      // An entry's name was already checked by findPackage. A file of its own is checked only
      // after it was found, so a missing one answers 404 whatever its name.
      if (place.entry === undefined && !isThreeMf(place.path)) throw new Failure(400, "Not a 3MF file");
      await answerParts(place, res);
    }),
  );

  app.get(
    "/api/3mf-stl",
    withoutLogRow(async (req, res) => {
      const stl = await convert(await findPackage(req, ctx));
      if (typeof stl === "string") throw new Failure(422, EMPTY_PACKAGES[stl]);
      res.type("application/octet-stream").end(stl);
    }),
  );

  app.get(
    "/api/3mf-thumb",
    withoutLogRow(async ({ query }, res) => {
      const file = queryText(query, "file");
      if (!file) throw new Failure(400, "file required");
      const thumbnail = await extract3mfThumb(ctx.DIRS, queryText(query, "folder"), file);
      if (!thumbnail) throw new Failure(404, "No thumbnail found");
      res.set("Cache-Control", "public, max-age=86400").type("image/png").send(thumbnail);
    }),
  );

  app.post(
    "/api/models/:id/split-3mf",
    withoutLogRow(async ({ params, body, actor }, res) => {
      const { relPath, partIndex } = body;
      const files = await splitThreeMf(ctx, String(params.id), { relPath, partIndex, actor });
      res.json({ success: true, count: files.length, files });
    }),
  );

  /** The service's threads would outlive the server that they work for. */
  function closeWithServer({ socket }: Request): void {
    const { server } = socket as typeof socket & { server?: Server };
    if (!server || knownServers.has(server)) return;
    knownServers.add(server);
    // The function is handed over without its service, so it can't rely on this.
    server.once("close", partsService.close);
  }

  async function answerParts(place: PackagePlace, res: Response): Promise<void> {
    const gone = endOfAnswer(res);
    // Stands before the try: when the file can't be examined, that error goes on to the caller
    // instead of being answered as one of the parts service.
    const { size, mtimeMs } = statSync(place.path);
    try {
      const payload = await partsService.load(
        { ...place, size, mtimeMs },
        { signal: gone, onTiming: (notice) => res.set("Server-Timing", serverTiming(notice)) },
      );
      res.type("application/json").end(payload);
    } catch (error) {
      // An error without a code counts as THREEMF_WORKER_FAILED, which PARTS_STATUSES doesn't
      // list, so it answers 500; THREEMF_BUSY gives 503. Once the signal is aborted, no error
      // answer is written.
      const { code = "THREEMF_WORKER_FAILED" } = error as { code?: string };
      if (!gone.aborted) res.status(PARTS_STATUSES[code] ?? 500).json({ error: code, code });
    }
  }
}

async function findPackage({ query }: Request, ctx: Pick<Context, "DATA_DIR" | "DIRS">): Promise<PackagePlace> {
  const requested = queryText(query, "path") ?? "";
  if (!isArchiveAddress(requested)) return { path: await findDownload(requested, ctx) };
  const { archivePath, entryName } = findArchive(requested, ctx);
  if (!isThreeMf(entryName)) throw new Failure(400, "Entry is not a 3MF file");
  return { path: archivePath, entry: entryName };
}

function isThreeMf(name: string): boolean {
  return /\.3mf$/i.test(name);
}

async function convert(place: PackagePlace) {
  try {
    // Looked up before the job starts, because the catch below turns whatever isn't a Failure into
    // the same 400: a missing entry gets its 404 here.
    if (place.entry && !(await getCachedZip(place.path)).find(place.entry)) {
      throw new Failure(404, "Entry not found in ZIP");
    }
    // Without await, a rejected job would leave the function past the catch.
    return await runMeshJob("convertPackage", place);
  } catch (error) {
    throw error instanceof Failure ? error : new Failure(400, "Failed to parse 3MF file");
  }
}
