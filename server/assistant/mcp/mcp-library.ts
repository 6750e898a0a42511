import { randomInt, randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { textOf } from "../../../common/product/loose-values.ts";
import { noteWork } from "../../assets/asset-change.ts";
import { createLogs } from "../../core/logs.ts";
import { SKU_CHARS } from "../../db/asset-code.ts";
import { HAS_COPIES, type ModelRow, parseArr } from "../../db/asset-record.ts";
import { moveMembership } from "../../db/collection-membership.ts";
import { mirroredTags } from "../../db/mirror-rows.ts";
import { patchOf, requireCollection } from "../tools/tool-arguments.ts";

// The server works with the same library at the same time, so every change begins its transaction with the write lock.

const FTS_SYNTAX = /["\-()[\]{}*&|^~?:\\]/g;
const MAX_CODE_DRAWS = 100;
/** What they do was asked for by the user, like any work on an asset. */
export const ASSISTANT = { type: "agent", id: "mcp" };

/** By the value of `sort`. */
const ORDERS: ReadonlyMap<unknown, string> = new Map([
  ["name", "name COLLATE NOCASE"],
  ["rating", "rating DESC"],
]);

export function searchModels(db: Database, { query = "", tags, source, rating_min, sort, limit }: UnknownRecord) {
  const conditions = ["deleted = 0"];
  const params: unknown[] = [];
  const add = (condition: string, ...values: unknown[]) => {
    conditions.push(condition);
    params.push(...values);
  };
  if (query) {
    const [phrase, likeName] = [sanitizeFts(String(query)), `%${query}%`];
    const isInIndex = "rowid IN (SELECT rowid FROM models_fts WHERE models_fts MATCH ?)";
    if (phrase) add(`(${isInIndex} OR name LIKE ?)`, phrase, likeName);
    else add("name LIKE ?", likeName);
  }
  for (const tag of [tags ?? []].flat()) {
    add("id IN (SELECT modelId FROM model_tags WHERE tag = ?)", String(tag).toLowerCase());
  }
  if (source) add("source = ?", source);
  if (rating_min) add("rating >= ?", rating_min); // 0 would leave out the assets without one

  const models = db
    .prepare<unknown[], ModelRow>(`
      SELECT * FROM models
      WHERE ${conditions.join(" AND ")}
      ORDER BY ${ORDERS.get(sort) ?? "addedAt DESC"}
      LIMIT ?
    `)
    .all(...params, Math.min(Math.max(Number.parseInt(String(limit), 10) || 20, 1), 100))
    .map((row) => ({
      ...summaryOf(row),
      tags: parseArr(row.tags),
      files: parseArr(row.files),
      hasDownloads: Boolean(row.hasDownloads),
      isFavorite: Boolean(row.isFavorite),
      assetType: row.assetType || "3d_model",
    }));
  return { models, count: models.length };
}

export function getModel(db: Database, { id }: UnknownRecord) {
  const row = requireModel(db, id);
  return {
    ...summaryOf(row),
    tags: db.prepare("SELECT tag FROM model_tags WHERE modelId = ?").pluck().all(row.id),
    files: parseArr(row.files),
    images: parseArr(row.images),
    hasDownloads: Boolean(row.hasDownloads),
    totalSizeBytes: row.totalSizeBytes || 0,
    isFavorite: Boolean(row.isFavorite),
    colorLabel: row.colorLabel || null,
    assetType: row.assetType || "3d_model",
    status: row.status ?? 2,
    version: row.version || 1,
  };
}

/** Changes what is named, and counts that as one change. */
export function updateModel(db: Database, args: UnknownRecord) {
  const { name, notes, rating, collectionId, tags } = args;
  const patch = patchOf({ name, notes, rating, collectionId, tags });
  const columns = Object.keys(patch);
  const update = db.transaction(() => {
    const before = requireModel(db, args.id);
    if (columns.length === 0) return;
    requireCollection(db, patch);
    db.prepare(`
      UPDATE models SET ${columns.map((column) => `${column} = @${column}`).join(", ")}, version = version + 1
      WHERE id = @id
    `).run({ ...patch, tags: JSON.stringify(patch.tags), id: before.id });
    if (patch.collectionId !== undefined) {
      moveMembership(db, before.id, { from: before.collectionId, to: patch.collectionId });
    }
    if (patch.tags) writeTags(db, before.id, patch.tags);
    noteWork(createLogs(db), [before.id], ASSISTANT);
  });
  update.immediate();
  return getModel(db, args);
}

export function createModel(db: Database, args: UnknownRecord) {
  const { name, tags = [], notes } = patchOf(args); // a number would be stored as "2024.0"
  if (!name) throw new Error("name is required");
  const id = randomUUID();
  const create = db.transaction(() => {
    const addedAt = new Date().toISOString();
    db.prepare(`
      INSERT INTO models (id, code, name, tags, notes, sourceUrl, source, addedAt, version)
      VALUES (?, ?, ?, ?, ?, ?, 'agent', ?, 1)
    `).run(id, generateModelCode(db), name, JSON.stringify(tags), notes ?? "", textOf(args.sourceUrl), addedAt);
    writeTags(db, id, tags);
    noteWork(createLogs(db), [id], ASSISTANT);
  });
  create.immediate();
  return getModel(db, { id });
}

/** Moves an asset to the trash. */
export function deleteModel(db: Database, args: UnknownRecord) {
  const moveToTrash = db.transaction(() => {
    const { id, name } = requireModel(db, args.id);
    db.prepare("UPDATE models SET deleted = 1, deletedAt = datetime('now'), version = version + 1 WHERE id = ?").run(
      id,
    );
    noteWork(createLogs(db), [id], ASSISTANT);
    return { ok: true, id, name };
  });
  return moveToTrash.immediate();
}

export function getStats(db: Database) {
  const figures = db
    .prepare<[], Record<string, number>>(`
      SELECT COUNT(*) AS total,
        COUNT(*) FILTER (WHERE source = 'makerworld') AS makerworld,
        COUNT(*) FILTER (WHERE source = 'printables') AS printables,
        COUNT(*) FILTER (WHERE source = 'thingiverse') AS thingiverse,
        COUNT(*) FILTER (WHERE source = 'local') AS local_count,
        COUNT(*) FILTER (WHERE source = 'agent') AS agent,
        COUNT(*) FILTER (WHERE hasDownloads = 1) AS withFiles,
        COUNT(*) FILTER (WHERE rating >= 4) AS highRated,
        COUNT(*) FILTER (WHERE isFavorite = 1) AS favorites
      FROM models
      WHERE deleted = 0
    `)
    .get();
  const byType = "SELECT assetType, COUNT(*) AS count FROM models WHERE deleted = 0 GROUP BY assetType";
  const topTags = "SELECT tag, COUNT(*) AS count FROM model_tags GROUP BY tag ORDER BY count DESC LIMIT 20";
  return { ...figures, byType: db.prepare(byType).all(), topTags: db.prepare(topTags).all() };
}

export function findDuplicates(db: Database) {
  const rows = db
    .prepare<[], { key: string; id: string; name: string; source: string; addedAt: string }>(`
      WITH named AS (
        SELECT (${HAS_COPIES}) || lower(trim(name)) AS key, id, name, source, addedAt
        FROM models
        WHERE deleted = 0
      )
      SELECT * FROM named
      WHERE key IN (SELECT key FROM named GROUP BY key HAVING COUNT(*) > 1)
    `)
    .all();
  const groups = new Map<string, object[]>();
  for (const { key, ...model } of rows) groups.set(key, [...(groups.get(key) ?? []), model]);
  const duplicates = [...groups.values()]
    .map((models) => ({ name: (models[0] as { name: string }).name, count: models.length, models }))
    .sort((one, other) => other.count - one.count);
  return { duplicates, total: duplicates.length };
}

export function listCollections(db: Database) {
  const collections = db.prepare("SELECT * FROM collections ORDER BY name").all();
  return { collections, total: collections.length };
}

/** One that isn't in the trash. */
function requireModel(db: Database, id: unknown): ModelRow {
  if (!id) throw new Error("id is required");
  const row = db.prepare<[unknown], ModelRow>("SELECT * FROM models WHERE id = ? AND deleted = 0").get(id);
  if (!row) throw new Error(`Model not found: ${id}`);
  return row;
}

function summaryOf(row: ModelRow) {
  return {
    id: row.id,
    name: row.name,
    source: row.source,
    sourceUrl: row.sourceUrl,
    rating: row.rating || 0,
    notes: row.notes || "",
    addedAt: row.addedAt,
    collectionId: row.collectionId,
  };
}

function writeTags(db: Database, id: string, tags: readonly unknown[]): void {
  db.prepare("DELETE FROM model_tags WHERE modelId = ?").run(id);
  const add = db.prepare("INSERT INTO model_tags (modelId, tag) VALUES (?, ?)");
  for (const tag of mirroredTags(tags)) add.run(id, tag);
}

/** A code without any part of the time in it, as all that come from outside assistants. */
function generateModelCode(db: Database): string {
  const find = db.prepare("SELECT 1 FROM models WHERE code = ?");
  const draw = () => Array.from({ length: 4 }, () => SKU_CHARS.charAt(randomInt(SKU_CHARS.length))).join("");
  for (let draws = 0; draws < MAX_CODE_DRAWS; draws++) {
    const code = `3D-${draw()}-${draw()}`;
    if (!find.get(code)) return code;
  }
  throw new Error(`Unable to generate unique model code after ${MAX_CODE_DRAWS} attempts`);
}

/** The query as one phrase for the full-text index; empty when only its syntax is left. */
function sanitizeFts(query: string): string {
  const words = query.replace(FTS_SYNTAX, " ").trim().replace(/\s+/g, " ");
  return words && `"${words}"`;
}
