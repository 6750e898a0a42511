/*
 * Keeps suggestions in a SQLite table, from the moment they are made until the user has answered.
 * Texts, lists and impact are stored as JSON and parsed again on reading, while type, status and
 * times stay plain columns that can be queried. The table has to be set up before any of the other
 * functions is called. A row starts as pending and is later marked resolved or dismissed; it is
 * not deleted here.
 */
import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { parseArr, tryParse } from "../../db/asset-record.ts";

/** A text of the page, by its key, with the values for it. */
interface Message {
  key: string;
  args: readonly (string | number)[];
}

/** What a button of a suggestion does: it calls a tool. */
export interface SuggestedAction {
  labelKey: string;
  labelArgs?: readonly string[];
  tool: string;
  /**
   * May lack the id of an asset; the assets are then those in the suggestion's affectedIds.
   */
  args: UnknownRecord;
}

/** What carrying a suggestion out would change; null when that is unknown. */
export interface SuggestionImpact {
  /** The live assets, now and then. */
  beforeCount: number;
  afterCount: number;
  spaceRecoveredBytes: number;
  affectedCount: number;
}

/** Something that the assistant has noticed by itself. */
export interface AgentSuggestion {
  /**
   * The same value as `id` in the stored row.
   */
  suggestionId: string;
  type: "duplicates" | "cluster" | "damage";
  severity: "info" | "warning" | "action_required";
  title: Message;
  body: Message;
  affectedIds: readonly string[];
  actions: readonly SuggestedAction[];
  impact: SuggestionImpact | null;
}

/**
 * A row as SQLite returns it: title, body, affectedIds, actions and impact_json are JSON text
 * here, not yet values.
 */
interface SuggestionRow {
  id: string;
  type: string;
  severity: string;
  title: string;
  body: string | null;
  status: string;
  affectedIds: string | null;
  actions: string | null;
  impact_json: string | null;
  createdAt: string;
  resolvedAt: string | null;
  dismissReason: string | null;
}

/**
 * Older suggestions beyond this number are left out of the list without notice.
 */
const MAX_LISTED = 100;

export function ensureSuggestionSchema(db: Database): void {
  // Can run at every start. An existing table is left as it is, so a column added here would not
  // reach a database that already has the table.
  db.exec(`
    CREATE TABLE IF NOT EXISTS agent_suggestions (
      id            TEXT PRIMARY KEY,
      type          TEXT NOT NULL,
      severity      TEXT DEFAULT 'info',
      title         TEXT NOT NULL,
      body          TEXT,
      status        TEXT DEFAULT 'pending',
      affectedIds   TEXT,
      actions       TEXT,
      impact_json   TEXT,
      createdAt     TEXT DEFAULT (datetime('now')),
      resolvedAt    TEXT,
      dismissReason TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_agent_suggestions_status ON agent_suggestions(status, createdAt DESC);
  `);
}

export function storeSuggestion(db: Database, noticed: Omit<AgentSuggestion, "suggestionId">): AgentSuggestion {
  const suggestion = { suggestionId: randomUUID(), ...noticed };
  const { suggestionId: id, type, severity } = suggestion;
  // The order has to match the names on the left. An impact of null becomes the text "null", which
  // parses back to null.
  const [title, body, affectedIds, actions, impact] = [
    suggestion.title,
    suggestion.body,
    suggestion.affectedIds,
    suggestion.actions,
    suggestion.impact,
  ].map((value) => JSON.stringify(value));
  // The status and createdAt are left to the table's defaults, so a new row is pending and carries
  // the time in UTC.
  db.prepare(`
    INSERT INTO agent_suggestions (id, type, severity, title, body, affectedIds, actions, impact_json)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?)
  `).run(id, type, severity, title, body, affectedIds, actions, impact);
  // Returned with its new id, so that the caller can announce the suggestion under the id it is
  // stored by.
  return suggestion;
}

/** The newest first. */
export function listSuggestions(db: Database, status: string) {
  // createdAt is exact to the second only. Suggestions from one batch often share it, and rowid
  // then puts the one stored last first.
  return db
    .prepare<[string, number], SuggestionRow>(`
      SELECT id, type, severity, title, body, status, affectedIds, actions, impact_json, createdAt, resolvedAt, dismissReason
      FROM agent_suggestions
      WHERE status = ?
      ORDER BY createdAt DESC, rowid DESC
      LIMIT ?
    `)
    .all(status, MAX_LISTED)
    .map((row) => ({ ...row, ...readLists(row), impact: tryParse<unknown>(row.impact_json, null) }));
}

/** What is to be done for a suggestion, and to which assets; undefined when there is no such suggestion. */
export function findSuggestedWork(db: Database, id: string) {
  const row = db
    .prepare<[string], SuggestionRow>("SELECT affectedIds, actions FROM agent_suggestions WHERE id = ?")
    .get(id);
  // An unknown id gives undefined rather than empty lists, so the caller can tell it from a
  // suggestion without actions.
  return row && readLists(row);
}

export function markResolved(db: Database, id: string): void {
  // An unknown id changes no row and raises no error, and the present status is not looked at.
  db.prepare("UPDATE agent_suggestions SET status = 'resolved', resolvedAt = datetime('now') WHERE id = ?").run(id);
}

export function markDismissed(db: Database, id: string, reason: string): void {
  // Leaves resolvedAt untouched, so the time of a dismissal is not kept.
  db.prepare("UPDATE agent_suggestions SET status = 'dismissed', dismissReason = ? WHERE id = ?").run(reason, id);
}

function readLists({ affectedIds, actions }: Pick<SuggestionRow, "affectedIds" | "actions">) {
  // The types in angle brackets are claims about what storeSuggestion wrote; nothing checks the
  // entries at run time.
  return { affectedIds: parseArr<string>(affectedIds), actions: parseArr<SuggestedAction>(actions) };
}
