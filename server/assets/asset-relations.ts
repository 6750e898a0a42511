import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import { tryParse } from "../db/asset-record.ts";
import { type ChangeServices, recordAssetChange } from "./asset-change.ts";

export const ASSET_RELATIONS = [
  "duplicate_of",
  "similar_to",
  "derived_from",
  "source_of",
  "variant_of",
  "belongs_to",
  "uses",
  "references",
  "remixed_from",
  "product_asset",
] as const;

/** That one asset has to do with another. Of the same two, each relation is stored once. */
interface Relation {
  source: string;
  target: string;
  relation: string;
  confidence: number;
  /** How that was found out. */
  provenance?: unknown;
}

/** A row of `asset_edges`. */
interface EdgeRow {
  source_asset_id: string;
  target_asset_id: string;
  relation: string;
  confidence: number | null;
  provenance_json: string | null;
  created_at: string | null;
}

const MAX_LISTED = 100;

/** The newest relations that begin at an asset, end there, or both. */
export function listRelations(
  db: Database,
  assetId: string,
  { begins, ends, relation }: { begins: boolean; ends: boolean; relation?: string },
) {
  return db
    .prepare<object, EdgeRow>(`
      SELECT * FROM asset_edges
      WHERE ((:begins AND source_asset_id = :assetId) OR (:ends AND target_asset_id = :assetId))
        AND (:relation IS NULL OR relation = :relation)
      ORDER BY created_at DESC, rowid DESC
      LIMIT ${MAX_LISTED}
    `)
    .all({ assetId, begins: Number(begins), ends: Number(ends), relation: relation ?? null })
    .map(withProvenance);
}

/** Stores a relation of two assets that are there, and tells everybody. */
export function addRelation(library: ChangeServices & { db: Database }, added: Relation, actor?: EventActor) {
  const { source, target, relation, confidence, provenance } = added;
  const edge = storeRelation(library.db, added);
  recordAssetChange(library, {
    actor,
    resource: "asset_edges",
    id: `${source}:${target}`,
    after: { relation, confidence },
    audit: "RELATION_ADD",
    pluginAudit: {
      operation: "ADD_RELATION",
      after: { sourceAssetId: source, targetAssetId: target, relation, confidence },
      metadata: provenance === undefined ? undefined : { provenance },
    },
    event: { type: "asset.relation.added", payload: { sourceId: source, targetId: target, relation } },
  });
  return withProvenance(edge);
}

/** Stores a relation that is a part of another change. */
export function storeRelation(db: Database, { source, target, relation, confidence, provenance }: Relation): EdgeRow {
  const [edge] = db
    .prepare<unknown[], EdgeRow>(`
      INSERT INTO asset_edges (source_asset_id, target_asset_id, relation, confidence, provenance_json, created_at)
      VALUES (?, ?, ?, ?, ?, datetime('now'))
      ON CONFLICT (source_asset_id, target_asset_id, relation) DO UPDATE
      SET confidence = excluded.confidence, provenance_json = excluded.provenance_json, created_at = excluded.created_at
      RETURNING *
    `)
    .all(source, target, relation, confidence, provenance === undefined ? null : JSON.stringify(provenance));
  return edge!; // `get` wouldn't hear when a full disk has no room for the change
}

function withProvenance(edge: EdgeRow) {
  return { ...edge, provenance: tryParse<unknown>(edge.provenance_json, null) };
}
