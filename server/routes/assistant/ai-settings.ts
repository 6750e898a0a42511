import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { interactiveUserOnly } from "../../access/caller.ts";
import { addSuggestedTags } from "../../assistant/ai-tags.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";
import { withoutLogRow } from "../without-log-row.ts";

type Context = Pick<
  RouteContext,
  | "db"
  | "localOnly"
  | "readConfig"
  | "writeConfig"
  | "languageModel"
  | "httpPost"
  | "getModelById"
  | "syncModelTags"
  | "writeMetadata"
  | "auditLog"
  | "recordPluginAssetWrite"
  | "emitEvent"
>;

/** Which language model the assistant asks, and the tags that it suggests. */
export function registerAiSettingsRoutes(app: Express, ctx: Context): void {
  const { localOnly, readConfig, writeConfig } = ctx;

  app.get("/api/config/ai", localOnly, (_req, res) => {
    const { aiEndpoint, aiModel, aiApiKey } = readConfig();
    res.json({ aiEndpoint: aiEndpoint || "", aiModel: aiModel || "llama3", aiApiKeySet: Boolean(aiApiKey) });
  });

  // The stored key goes where the endpoint says: who may only use the assistant could else have it sent to themselves.
  const userOnly = interactiveUserOnly("choose the language model");
  app.post("/api/config/ai", localOnly, userOnly, ({ body: { aiEndpoint, aiModel, aiApiKey } }, res) => {
    const changes = {
      ...(aiEndpoint !== undefined && { aiEndpoint }),
      ...(aiModel !== undefined && { aiModel }),
      ...(aiApiKey && { aiApiKey }), // the form never gets the key, so a field left blank keeps it
    };
    try {
      writeConfig({ ...readConfig(), ...changes });
    } catch (error) {
      throw new Failure(503, (error as Error).message || "Secure credential storage is unavailable.");
    }
    res.json({ success: true });
  });

  app.post(
    "/api/ai-classify",
    withoutLogRow(async ({ body, actor }, res) => {
      res.json({ success: true, tags: await addSuggestedTags(ctx, bodyText(body, "modelId") ?? "", actor) });
    }),
  );
}
