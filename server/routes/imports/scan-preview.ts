import type { Express } from "express";
import { readFolderImportRequest } from "../../imports/folder/folder-import-request.ts";
import { previewFolderImport } from "../../imports/folder/folder-scan-preview.ts";
import type { RouteContext } from "../../route-context.ts";
import { withoutLogRow } from "../without-log-row.ts";

export function registerScanPreviewRoute(
  app: Express,
  { db, DIRS, localOnly }: Pick<RouteContext, "db" | "DIRS" | "localOnly">,
): void {
  app.post(
    "/api/scan-preview",
    localOnly,
    withoutLogRow(async ({ body, actor }, res) => {
      const request = readFolderImportRequest(db, body);
      res.json(await previewFolderImport({ db, DIRS }, request, actor));
    }),
  );
}
