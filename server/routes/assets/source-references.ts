import type { Express, RequestHandler, Response } from "express";
import { Failure } from "../../../common/failure.ts";
import { SOURCE_HEALTH_CONTRACT } from "../../assets/sources/source-health.ts";
import { createSourceReferenceService } from "../../assets/sources/source-reference-service.ts";
import { SOURCE_RELINK_CONTRACT } from "../../assets/sources/source-relink.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";

type Context = Pick<
  RouteContext,
  "db" | "localOnly" | "emitEvent" | "auditLog" | "writeMetadata" | "recordPluginAssetWrite"
>;

export function registerSourceReferenceRoutes(app: Express, ctx: Context): void {
  const { localOnly } = ctx;
  const sources = createSourceReferenceService(ctx);

  app.post("/api/models/:id/source-health/check", localOnly, async ({ params, actor }, res) => {
    try {
      const report = await sources.check(String(params.id), actor);
      answer(res, report, ["X-Plivora-Source-Health", SOURCE_HEALTH_CONTRACT]);
    } catch {
      // The text of the failure may name a local path.
      res.status(500).json({ error: "Source health check failed.", code: "SOURCE_HEALTH_CHECK_FAILED" });
    }
  });

  app.post(
    "/api/models/:id/source-relink/preview",
    localOnly,
    refusePlugins("Plugins cannot scan arbitrary local folders."),
    async ({ params, body }, res) => {
      try {
        const preview = await sources.previewRelink(String(params.id), bodyText(body, "rootPath") ?? "");
        answer(res, preview, RELINK_HEADER);
      } catch (error) {
        throw readableFailure(error, "Source re-link scan failed.", "SOURCE_RELINK_SCAN_FAILED");
      }
    },
  );

  app.post(
    "/api/models/:id/source-relink/commit",
    localOnly,
    refusePlugins("Plugins cannot re-link local sources."),
    async ({ params, body, actor }, res) => {
      if (body.confirm !== true) {
        const error = "Re-link requires explicit confirmation.";
        res.status(409).json({ error, code: "SOURCE_RELINK_CONFIRMATION_REQUIRED" });
        return;
      }
      try {
        const result = await sources.commitRelink(String(params.id), bodyText(body, "candidateId") ?? "", actor);
        answer(res, result, RELINK_HEADER);
      } catch (error) {
        throw readableFailure(error, "Source re-link failed.", "SOURCE_RELINK_FAILED");
      }
    },
  );
}

const RELINK_HEADER: [string, string] = ["X-Plivora-Source-Relink", SOURCE_RELINK_CONTRACT];

function refusePlugins(error: string): RequestHandler {
  return ({ actor }, res, next) => {
    if (actor?.type === "plugin") res.status(403).json({ error });
    else next();
  };
}

function answer(res: Response, result: object | null, header: [string, string]): void {
  if (result) res.set(...header).json(result);
  else res.status(404).json({ error: "Asset not found." });
}

/** Only the failures of the service's own are meant to be read; the text of any other may name a local path. */
function readableFailure(error: unknown, message: string, code: string): Failure {
  if (error instanceof Failure) return error;
  return new Failure(500, message, { code: (error as NodeJS.ErrnoException).code || code });
}
