import type { Express } from "express";
import { IMPORT_PLAN_CONTRACT, IMPORT_RECEIPT_CONTRACT } from "../../../common/import-contracts.ts";
import { type EagleImportServices, importEagleLibrary, previewEagleImport } from "../../imports/eagle/eagle-import.ts";
import type { RouteContext } from "../../route-context.ts";

/** An Eagle library moves in: its files are copied, and it stays as it is. */
export function registerEagleImportRoutes(
  app: Express,
  { localOnly, csrfGuard, ...services }: Pick<RouteContext, "localOnly" | "csrfGuard"> & EagleImportServices,
): void {
  app.post("/api/eagle-import/preflight", localOnly, csrfGuard, async ({ body, actor }, res) => {
    res.json(await previewEagleImport(services, body, actor));
  });

  app.post("/api/eagle-import", localOnly, csrfGuard, async ({ body, actor }, res) => {
    const answer = await importEagleLibrary(services, body, actor);
    res.set("X-Plivora-Import-Plan", IMPORT_PLAN_CONTRACT).set("X-Plivora-Import-Receipt", IMPORT_RECEIPT_CONTRACT);
    res.json(answer);
  });
}
