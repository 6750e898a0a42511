import type { Express, Request, Response } from "express";
import { ASSET_IMPORT_CONTRACT } from "../../../common/asset-contracts.ts";
import { Failure } from "../../../common/failure.ts";
import { IMPORT_PLAN_CONTRACT, IMPORT_RECEIPT_CONTRACT } from "../../../common/import-contracts.ts";
import { beginUpload, runUpload, type Upload } from "../../imports/upload/upload-import.ts";
import { previewUpload } from "../../imports/upload/upload-preflight.ts";
import type { PluginDirectory } from "../../plugins/plugin-directory.ts";
import type { ImportServices, RouteContext } from "../../route-context.ts";
import { answerFailure } from "../final-answers.ts";

type Context = ImportServices & Pick<RouteContext, "importRetryRegistry"> & { plugins: PluginDirectory };

/** Files that come with the request become assets. */
export function registerAssetImportRoutes(app: Express, ctx: Context): void {
  app.post("/api/assets/import-preflight", ctx.localOnly, async (req, res) => {
    try {
      res.json(await previewUpload(ctx, req.body, callerOf(req)));
    } catch (error) {
      throw refusal(error, 400, "Import preflight failed.");
    }
  });

  app.post("/api/assets/import", ctx.localOnly, handleLocalAssetImport);
  ctx.importRetryRegistry.register("file-upload", handleLocalAssetImport);

  async function handleLocalAssetImport(req: Request, res: Response) {
    res.set("X-Plivora-Asset-Import", ASSET_IMPORT_CONTRACT);
    let upload: Upload;
    try {
      upload = beginUpload(ctx, req, callerOf(req));
    } catch (error) {
      // Not thrown: a retry runs this too, and would put a code of its own beside the message.
      answerFailure(res, refusal(error, isOfDatabase(error) ? 500 : 403));
      return;
    }
    res.set("X-Plivora-Import-Plan", IMPORT_PLAN_CONTRACT);
    const { status, body } = await runUpload(ctx, upload);
    res.set("X-Plivora-Import-Receipt", IMPORT_RECEIPT_CONTRACT).status(status).json(body);
  }
}

function callerOf({ actor }: Request) {
  return actor ?? { type: "user", id: "local" };
}

/** A full disk keeps us from recording the import: that is no fault of the caller's. */
function isOfDatabase(error: unknown): boolean {
  return String((error as NodeJS.ErrnoException).code).startsWith("SQLITE_");
}

/** Nothing has been imported yet, so any error counts as a refusal. */
function refusal(error: unknown, statusCode: number, fallback = ""): Failure {
  if (error instanceof Failure) return error;
  const { message, code } = error as NodeJS.ErrnoException;
  return new Failure(statusCode, message || fallback, { code });
}
