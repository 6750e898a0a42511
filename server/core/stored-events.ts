import type { Database } from "better-sqlite3";
import { type StoredEvent, toPublicAssetEvent } from "../../common/asset-events.ts";
import { prepared } from "../db/prepared.ts";
import type { EventEnvelope } from "./event-envelope.ts";

const STORED_FAMILIES = new Set(["model", "collection", "asset", "file", "agent", "system", "job"]);
const KEPT_EVENTS = 5000;
const INSERTS_BETWEEN_PRUNES = 200;
const REPLAYED_EVENTS = 100;

/** Whether events of this type outlive the moment; all others are only seen live. */
export function isStoredEventType(type: string): boolean {
  return STORED_FAMILIES.has(type.split(".", 1)[0]!);
}

/** Answers the function that stores an event and keeps the table to its size. */
export function createEventWriter(db: Database) {
  bringBackFromFuture(db);
  let inserts = 0;
  return function storeEvent({ ts, type, actorType, actorId, payload }: EventEnvelope): void {
    prepared(db, "INSERT INTO events (ts, type, actorType, actorId, payload) VALUES (?, ?, ?, ?, ?)").run(
      ts,
      type,
      actorType,
      actorId,
      payload ? JSON.stringify(payload) : null,
    );
    inserts += 1;
    if (inserts % INSERTS_BETWEEN_PRUNES === 0) pruneEvents(db);
  };
}

/** The newest stored events first. */
export function listEvents(db: Database, wanted: { since?: string; type?: string; beforeId?: number; limit: number }) {
  const conditions = ["1"];
  if (wanted.since !== undefined) conditions.push("ts > :since");
  if (wanted.type !== undefined) conditions.push("type = :type");
  if (wanted.beforeId !== undefined) conditions.push("id < :beforeId");
  return db
    .prepare<unknown[], StoredEvent>(`
      SELECT * FROM events
      WHERE ${conditions.join(" AND ")}
      ORDER BY ts DESC, id DESC
      LIMIT :limit
    `)
    .all(wanted)
    .map(toPublicAssetEvent);
}

/** The newest stored events of some families, such as "model", as they are stored. */
export function listFamilies(
  db: Database,
  families: readonly string[],
  limit: number,
): (StoredEvent & { id: number })[] {
  return db
    .prepare<[string, number], StoredEvent & { id: number }>(`
      SELECT * FROM events
      WHERE substr(type, 1, instr(type, '.') - 1) IN (SELECT value FROM json_each(?))
      ORDER BY ts DESC, id DESC
      LIMIT ?
    `)
    .all(JSON.stringify(families), limit);
}

/** What a returning listener missed first: the oldest stored events after the last one that it saw. */
export function eventsAfter(db: Database, lastEventId: string) {
  return db
    .prepare<unknown[], StoredEvent>("SELECT * FROM events WHERE ts > ? ORDER BY ts, id LIMIT ?")
    .all(lastEventId, REPLAYED_EVENTS)
    .map(toPublicAssetEvent);
}

/**
 * Events that were stored while the clock was ahead would pass for the newest until then: whoever has heard of them would
 * hear of no others, which would also be the first to be deleted. When all events are of the future, it's today's clock that is
 * wrong: with an empty battery, many computers start in some earlier year.
 */
function bringBackFromFuture(db: Database): void {
  try {
    db.prepare(`
      UPDATE events SET ts = @now
      WHERE ts > @now AND (SELECT min(ts) FROM events) <= @now
    `).run({ now: new Date().toISOString() });
  } catch {
    // The disk is full: the next start tries again.
  }
}

/** Events of the same moment stay together, so a few more than the limit may remain. */
function pruneEvents(db: Database): void {
  db.prepare("DELETE FROM events WHERE ts < (SELECT ts FROM events ORDER BY ts DESC LIMIT 1 OFFSET ?)").run(
    KEPT_EVENTS - 1,
  );
}
