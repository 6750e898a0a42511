/*
 * Gives asset events a common payload and stored rows a public form. normalizeAssetEventPayload
 * derives the resource, the ids and the changes from whichever keys the emitter used;
 * toPublicAssetEvent parses a row's payload and fills in actor and versions where they are
 * missing. Unparsable payload text becomes null instead of throwing.
 */
import { isPlainRecord, type UnknownRecord } from "./exact-record.ts";

export const ASSET_EVENT_CONTRACT = "plivora.asset-events.v1";
export const ASSET_EVENT_VERSION = 1;

const ASSET_FAMILIES = ["model.", "collection.", "asset.", "file."];

export interface EventActor {
  type: string;
  id: string;
}

export interface AssetEventPayload extends UnknownRecord {
  eventVersion: number;
  eventContract: string;
  resource: "models" | "collections" | "model_files";
  resourceId: unknown;
  assetId: unknown;
  changes: string[];
}

/** A row of `events`, its payload still text or already parsed. */
export interface StoredEvent {
  id: number | string;
  ts: string;
  type: string;
  actorType: string | null;
  actorId: string | null;
  payload: unknown;
  expiresAt: string | null;
}

export function isAssetEventType(type: unknown): boolean {
  const text = String(type ?? "");
  return ASSET_FAMILIES.some((family) => text.startsWith(family));
}

/** The emitter's payload with the keys by which every listener finds the resource and the asset. */
export function normalizeAssetEventPayload(type: string, payload?: unknown): AssetEventPayload {
  const source = toRecord(payload);
  // Without assetId or modelId, a bare id names the asset only in model events; in a collection
  // event it serves resourceId and assetId is null.
  const assetId = source.assetId ?? source.modelId ?? (type.startsWith("model.") ? source.id : null);
  // The derived keys follow the spread so that they win over the emitter's. A file id goes before
  // a bare id: { modelId: "a", fileId: "f" } gives resourceId "f" and assetId "a".
  return {
    ...source,
    eventVersion: ASSET_EVENT_VERSION,
    eventContract: ASSET_EVENT_CONTRACT,
    resource: resourceOf(type),
    resourceId: source.resourceId ?? source.fileId ?? source.collectionId ?? source.id ?? assetId ?? null,
    assetId,
    changes: changesOf(source),
  };
}

export function normalizeEventActor(actorType?: unknown, actorId?: unknown): EventActor {
  // A record as first argument is the whole actor, and actorId is then ignored.
  const actor = isPlainRecord(actorType) ? actorType : { type: actorType, id: actorId };
  return { type: String(actor.type || "user"), id: String(actor.id || "local") };
}

/** A stored event in the form in which the event list and the replay of the stream send it. */
export function toPublicAssetEvent(row: StoredEvent) {
  const payload = parsePayload(row.payload);
  const versions = isPlainRecord(payload) ? payload : {};
  return {
    ...row,
    actor: { type: row.actorType || "user", id: row.actorId || "local" },
    payload,
    data: payload,
    eventVersion: versions.eventVersion ?? ASSET_EVENT_VERSION,
    eventContract: versions.eventContract ?? (isAssetEventType(row.type) ? ASSET_EVENT_CONTRACT : null),
  };
}

function toRecord(payload: unknown): UnknownRecord {
  if (payload === undefined) return {};
  return isPlainRecord(payload) ? payload : { value: payload };
}

function resourceOf(type: string): AssetEventPayload["resource"] {
  if (type.startsWith("collection.")) return "collections";
  // model.file_versioned starts like a model event but concerns a file, hence the search for
  // ".file_" before the fallback to models.
  if (type.startsWith("file.") || type.includes(".file_")) return "model_files";
  return "models";
}

function changesOf({ changes, fields, field }: UnknownRecord): string[] {
  // The first list found wins, even an empty one: with changes [] a given field is not looked at.
  if (Array.isArray(changes)) return changes.map(String);
  if (Array.isArray(fields)) return fields.map(String);
  return field === undefined || field === null ? [] : [String(field)];
}

function parsePayload(payload: unknown): unknown {
  if (typeof payload !== "string") return payload ?? {};
  try {
    return JSON.parse(payload);
  } catch {
    return null;
  }
}
