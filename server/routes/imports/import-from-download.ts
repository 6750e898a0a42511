import type { Express } from "express";
import { IMPORT_PLAN_CONTRACT, IMPORT_RECEIPT_CONTRACT } from "../../../common/import-contracts.ts";
import { beginBrowserImport, runBrowserImport } from "../../imports/download/download-import.ts";
import type { ImportServices, RouteContext } from "../../route-context.ts";

type Context = ImportServices & Pick<RouteContext, "downloadToFile">;

/** What the built-in browser brings: files that it has downloaded, and pages that the user wants to remember. */
export function registerImportFromDownloadRoute(app: Express, ctx: Context): void {
  app.post("/api/import-from-download", ctx.localOnly, async (req, res) => {
    const begun = beginBrowserImport(ctx, req);
    res.set("X-Plivora-Import-Plan", IMPORT_PLAN_CONTRACT);
    const { status, body } = await runBrowserImport(ctx, begun);
    res.set("X-Plivora-Import-Receipt", IMPORT_RECEIPT_CONTRACT).status(status).json(body);
  });
}
