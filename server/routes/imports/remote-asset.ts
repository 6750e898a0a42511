/*
 * Lets plug-ins have remote files downloaded, over three routes and as a retry handler, through
 * one shared function. The two routes with a plug-in id in their path check the owner and fix the
 * operation first, while the general route and the retry leave it undefined. The shared function
 * begins the request, which may be refused, and then runs it and answers with the receipt.
 */
import type { Express, Request, Response } from "express";
import { Failure } from "../../../common/failure.ts";
import { IMPORT_PLAN_CONTRACT, IMPORT_RECEIPT_CONTRACT } from "../../../common/import-contracts.ts";
import type { RemoteOperation } from "../../imports/remote/remote-asset-request.ts";
import { type BegunRemoteRequest, beginRemoteRequest, runRemoteRequest } from "../../imports/remote/remote-request.ts";
import type { ImportServices, RouteContext } from "../../route-context.ts";
import { answerFailure } from "../final-answers.ts";
import { callingPlugin, requireOwner } from "../plugins/plugin-only.ts";

type Context = ImportServices &
  Pick<RouteContext, "syncModelFile" | "downloadToFile" | "importRetryRegistry" | "plugins">;

const FOREIGN = "Plugins may only access remote assets through their own actor.";

/** Plug-ins have files from other sites downloaded: as a new asset, or into one that is there. */
export function registerRemoteAssetRoutes(app: Express, ctx: Context): void {
  app.post("/api/assets/remote", ctx.localOnly, (req, res) => handlePluginRemoteAsset(req, res));
  app.post("/api/plugin-assets/:pluginId/download-files", ctx.localOnly, forPlugin("attach"));
  app.post("/api/plugin-assets/:pluginId/import-remote", ctx.localOnly, forPlugin("import"));
  ctx.importRetryRegistry.register("remote-plugin", (req, res) => handlePluginRemoteAsset(req, res));

  function forPlugin(operation: RemoteOperation) {
    return (req: Request<{ pluginId: string }>, res: Response) => {
      requireOwner(req, req.params.pluginId.trim(), FOREIGN);
      return handlePluginRemoteAsset(req, res, operation);
    };
  }

  async function handlePluginRemoteAsset(req: Request, res: Response, operation?: RemoteOperation) {
    let begun: BegunRemoteRequest;
    try {
      begun = beginRemoteRequest(ctx, req, callingPlugin(req, FOREIGN), operation);
    } catch (error) {
      // Refusals come as a Failure and are answered here; any other error is passed on to the
      // caller as a rejection.
      if (!(error instanceof Failure)) throw error;
      // Not thrown: a retry runs this too, and would put a code of its own beside the message.
      answerFailure(res, error);
      return;
    }
    // Set after the request has begun, so a refusal above carries neither header. The receipt
    // header waits for the run to end, because a run that throws has no receipt.
    res.set("X-Plivora-Import-Plan", IMPORT_PLAN_CONTRACT);
    const { status, body } = await runRemoteRequest(ctx, begun);
    res.set("X-Plivora-Import-Receipt", IMPORT_RECEIPT_CONTRACT).status(status).json(body);
  }
}
