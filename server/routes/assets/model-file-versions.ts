import { readFileSync } from "node:fs";
import { basename, dirname } from "node:path";
import type { Express, Response } from "express";
import { extToMime } from "../../../common/asset-types.ts";
import { deleteFile } from "../../assets/files/file-deletion.ts";
import { findFileRow, listFileRows } from "../../assets/files/file-rows.ts";
import { addFileVersion, listVersions, restoreFileVersion } from "../../assets/versions/file-versions.ts";
import type { ModelFileRow } from "../../db/mirror-rows.ts";
import { findFileOfRow } from "../../files/asset-files.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";
import { filenameHint } from "../filename-hint.ts";

type Context = Pick<
  RouteContext,
  | "db"
  | "DIRS"
  | "localOnly"
  | "getModelById"
  | "schedulePreview"
  | "emitEvent"
  | "auditLog"
  | "writeMetadata"
  | "recordPluginAssetWrite"
>;

/** The files of an asset one by one, each with its versions. */
export function registerModelFileVersionRoutes(app: Express, ctx: Context): void {
  app.get("/api/models/:id/files", ({ params, query }, res) => {
    res.json({ files: listFileRows(ctx.db, params.id, { withOldVersions: Boolean(query.includeVersions) }) });
  });

  app.get("/api/models/:id/files/:fid", ({ params }, res) => {
    const file = findFileRow(ctx.db, params.id, params.fid);
    if (file) res.json(file);
    else res.status(404).json({ error: "Not found" });
  });

  app.get("/api/models/:id/files/:fid/content", ctx.localOnly, ({ params, query }, res) => {
    const file = findFileRow(ctx.db, String(params.id), String(params.fid));
    const path = file && findPath(file);
    if (!file) res.status(404).json({ error: "Not found" });
    else if (!file.localName) res.status(404).json({ error: "No local file" });
    else if (!path) res.status(404).json({ error: "File missing on disk" });
    else if (query.asBase64) res.json(readAsBase64(file, path));
    else sendFile(res, file, path);
  });

  app.post("/api/models/:id/files/:fid/versions", async ({ params, body, actor }, res) => {
    const data = bodyText(body, "data");
    const original = findFileRow(ctx.db, params.id, params.fid);
    if (!data) {
      res.status(400).json({ error: "data (base64) required" });
    } else if (!original) {
      res.status(404).json({ error: "Original file not found" });
    } else {
      const version = {
        content: Buffer.from(data, "base64"),
        filename: bodyText(body, "filename"),
        note: bodyText(body, "versionNote"),
      };
      res.json({ ok: true, ...(await addFileVersion(ctx, original, version, actor)) });
    }
  });

  app.get("/api/models/:id/files/:fid/versions", ({ params }, res) => {
    res.json({ versions: listVersions(ctx.db, params.id, params.fid) });
  });

  app.post("/api/models/:id/files/:fid/versions/:vid/restore", ({ params, actor }, res) => {
    const version = findFileRow(ctx.db, params.id, params.vid);
    if (!version) {
      res.status(404).json({ error: "Version not found" });
    } else if (version.localName && !findPath(version)) {
      res.status(409).json({ error: "Version file missing from disk", localName: version.localName });
    } else {
      restoreFileVersion(ctx, params.fid, version, actor);
      res.json({ ok: true, restoredVersionNum: version.versionNum });
    }
  });

  app.delete("/api/models/:id/files/:fid", ctx.localOnly, async ({ params, query, actor }, res) => {
    const file = findFileRow(ctx.db, String(params.id), String(params.fid));
    if (!file) {
      res.status(404).json({ error: "Not found" });
      return;
    }
    await deleteFile(ctx, file, { deleteDisk: Boolean(query.deleteDisk) }, actor);
    res.json({ ok: true });
  });

  function findPath(file: ModelFileRow): string | null {
    return findFileOfRow(ctx.DIRS, ctx.getModelById(file.modelId)!, file);
  }
}

function readAsBase64({ fileType }: ModelFileRow, path: string) {
  const content = readFileSync(path);
  return { base64: content.toString("base64"), mimeType: extToMime(fileType), size: content.length };
}

function sendFile(res: Response, { fileType, name }: ModelFileRow, path: string): void {
  res.set({ "Content-Type": extToMime(fileType), "Content-Disposition": `inline; ${filenameHint(name)}` });
  // The data folder itself may lie in a hidden one.
  res.sendFile(basename(path), { root: dirname(path), dotfiles: "allow" });
}
