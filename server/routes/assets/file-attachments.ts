import type { Express } from "express";
import { isExecutable } from "../../assets/files/executable-types.ts";
import { attachFile } from "../../assets/files/file-attachment.ts";
import { askLibrary } from "../../assets/library-questions.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";

type Context = Pick<
  RouteContext,
  | "db"
  | "DIRS"
  | "getModelById"
  | "syncModelFile"
  | "emitEvent"
  | "auditLog"
  | "writeMetadata"
  | "recordPluginAssetWrite"
>;

/** Files of any kind in assets, and what kinds there are. */
export function registerFileAttachmentRoutes(app: Express, ctx: Context): void {
  app.post("/api/models/:id/upload-any", async ({ params, body, actor }, res) => {
    const filename = bodyText(body, "filename");
    const data = bodyText(body, "data");
    if (!filename || !data) {
      res.status(400).json({ error: "filename and data required" });
    } else if (!ctx.getModelById(params.id)) {
      res.status(404).json({ error: "Model not found" });
    } else if (isExecutable(filename)) {
      res.status(400).json({ error: "File type not allowed" });
    } else {
      const attachment = {
        filename,
        content: Buffer.from(data, "base64"),
        description: bodyText(body, "description"),
        versionNote: bodyText(body, "versionNote"),
      };
      res.json({ ok: true, ...(await attachFile(ctx, params.id, attachment, actor)) });
    }
  });

  app.get("/api/files/stats", async (_req, res) => {
    res.json(await askLibrary(ctx.db, "readFileStats"));
  });
}
