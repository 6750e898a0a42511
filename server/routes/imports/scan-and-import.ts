import type { Express } from "express";
import { startFolderImport } from "../../imports/folder/folder-import-start.ts";
import { recordLeftOutFolder } from "../../imports/folder/left-out-folder.ts";
import type { ImportServices, RouteContext } from "../../route-context.ts";
import { withoutLogRow } from "../without-log-row.ts";

type Context = ImportServices & Pick<RouteContext, "folderImportJobs">;

/** Turns a folder on this computer into assets. The answer comes at once; the import goes on as a job. */
export function registerScanAndImportRoute(app: Express, ctx: Context): void {
  app.post(
    "/api/scan-and-import",
    ctx.localOnly,
    withoutLogRow(async (req, res) => {
      const answer = await startFolderImport(ctx, req);
      if ("planVersion" in answer) res.set("X-Plivora-Import-Plan", answer.planVersion);
      res.json(answer);
    }),
  );

  app.post("/api/scan-and-import/left-out", ctx.localOnly, (req, res) => {
    res.json(recordLeftOutFolder(ctx.importRunStore, req));
  });
}
