import type { Express, Response } from "express";
import { IMPORT_PLAN_CONTRACT, IMPORT_RECEIPT_CONTRACT } from "../../../common/import-contracts.ts";
import { sentFile } from "../../core/sent-file.ts";
import type { runPackageImport } from "../../products/import/package-import.ts";
import { importSentPack, previewSentPack } from "../../products/import/package-in-body.ts";
import { createPackageUploads } from "../../products/import/package-upload.ts";
import type { ImportServices, RouteContext } from "../../route-context.ts";
import { queryText } from "../query-values.ts";

type Context = ImportServices & Pick<RouteContext, "DATA_DIR">;

/** Two ways in for packages: as a file that is sent first, and within a request of the page. */
export function registerProductImportRoutes(app: Express, ctx: Context): void {
  const uploads = createPackageUploads(ctx);

  app.post("/api/product-pack/upload", ctx.localOnly, async (req, res) => {
    const answer = await uploads.upload({
      filename: queryText(req.query, "filename") ?? "",
      collectionId: queryText(req.query, "collectionId") ?? "",
      declaredBytes: Number(req.get("Content-Length")),
      body: sentFile(req),
      actor: req.actor,
    });
    res.status(201).json(answer);
  });

  app.delete("/api/product-pack/upload/:ticketId", ctx.localOnly, async ({ params }, res) => {
    res.json({ ok: await uploads.discard(String(params.ticketId)) });
  });

  app.post("/api/product-pack/import-ticket", ctx.localOnly, async (req, res) => {
    answerImport(res, await uploads.importUploaded(String(req.body.serverTicketId), req));
  });

  app.post("/api/product-pack/preflight", ctx.localOnly, async (req, res) => {
    res.json(await previewSentPack(ctx, req));
  });

  app.post("/api/product-pack/import", ctx.localOnly, async (req, res) => {
    answerImport(res, await importSentPack(ctx, req));
  });
}

function answerImport(res: Response, { status, body }: Awaited<ReturnType<typeof runPackageImport>>): void {
  res.set("X-Plivora-Import-Plan", IMPORT_PLAN_CONTRACT).set("X-Plivora-Import-Receipt", IMPORT_RECEIPT_CONTRACT);
  res.status(status).json(body);
}
