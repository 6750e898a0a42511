import type { Express, RequestHandler } from "express";
import { askLibrary } from "../../assets/library-questions.ts";
import { takeCoversFromArchives } from "../../assets/maintenance/archive-covers.ts";
import { repairArchivePaths } from "../../assets/maintenance/archive-paths.ts";
import { repairAssetTypes } from "../../assets/maintenance/asset-types.ts";
import { listDeadLinks } from "../../assets/maintenance/dead-links.ts";
import type { DuplicateKind } from "../../assets/maintenance/duplicate-names.ts";
import { trashDuplicates } from "../../assets/maintenance/duplicate-removal.ts";
import { findLostAnalyses } from "../../assets/maintenance/lost-analyses.ts";
import { makeWaitingCovers } from "../../assets/maintenance/waiting-covers.ts";
import { rebuildFromSidecars, reconcileDatabaseIndexes } from "../../db/rebuild-index.ts";
import type { RouteContext } from "../../route-context.ts";

type Context = Pick<
  RouteContext,
  "db" | "DIRS" | "DATA_DIR" | "localOnly" | "appLog" | "emitEvent" | "schedulePreview"
>;

export function registerIndexRebuildRoutes(app: Express, ctx: Context): void {
  const { db, DIRS, localOnly, appLog } = ctx;

  app.get("/api/deadlinks", localOnly, async (_req, res) => {
    const dead = await listDeadLinks({ db, DIRS });
    res.json({ dead, count: dead.length });
  });

  app.post("/api/rebuild-index", localOnly, async (_req, res) => {
    const result = await rebuildFromSidecars(db, DIRS.metadata, () => askLibrary(db, "findIndexGaps"));
    appLog("info", `Rebuild index: ${result.rebuilt} models recovered; ${result.preserved} existing models retained`);
    (await findLostAnalyses(ctx)).queue();
    void makeWaitingCovers(ctx);
    res.json(result);
  });
}

export function registerRepairRoutes(app: Express, ctx: Context): void {
  const { db, localOnly } = ctx;

  app.post("/api/admin/dedup-fuzzy", localOnly, answerDeleted("near-duplicate"));
  app.post("/api/admin/dedup", localOnly, answerDeleted("duplicate"));

  app.post("/api/admin/gen-covers-batch", localOnly, async (_req, res) => {
    const { fixed: generated, skipped, total } = await takeCoversFromArchives(ctx);
    res.json({ generated, skipped, total });
  });

  app.post("/api/admin/fix-archive-paths", localOnly, async (_req, res) => {
    const tally = await repairArchivePaths(ctx);
    const message = `Fixed ${tally.fixed} archivePath record(s)`;
    res.json({ ...tally, message, messageKey: "admin.fixedArchivePaths", messageArgs: [tally.fixed] });
  });

  app.post("/api/admin/fix-asset-types", localOnly, async (_req, res) => {
    const tally = await repairAssetTypes(db);
    const message = `Corrected ${tally.fixed} assetType record(s)`;
    res.json({ ...tally, message, messageKey: "admin.fixedAssetTypes", messageArgs: [tally.fixed] });
  });

  function answerDeleted(kind: DuplicateKind): RequestHandler {
    return async (_req, res) => {
      const deleted = await trashDuplicates(db, kind);
      const message = `Deleted ${deleted} ${kind} entries`;
      res.json({ deleted, message, messageKey: DELETED_KEYS[kind], messageArgs: [deleted] });
    };
  }
}

const DELETED_KEYS: Record<DuplicateKind, string> = {
  duplicate: "admin.deletedDuplicates",
  "near-duplicate": "admin.deletedNearDuplicates",
};

export function registerReconcileRoute(app: Express, { db, localOnly, appLog, emitEvent }: Context): void {
  app.post("/api/admin/reconcile", localOnly, async (_req, res) => {
    const changes = reconcileDatabaseIndexes(db, await askLibrary(db, "findIndexGaps"));
    appLog("info", "Reconcile completed", { changes });
    emitEvent("system.reconcile", "user", "admin", { changes });
    res.json({ ok: true, changes });
  });
}
