import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { AutonomySetting } from "./policy-engine.ts";

export function listAutonomySettings(db: Database): AutonomySetting[] {
  return db.prepare<[], AutonomySetting>("SELECT * FROM user_autonomy_settings ORDER BY tool_pattern").all();
}

/** Takes the place of an earlier rule for the same tool in the same scope. */
export function saveAutonomySetting(db: Database, setting: Omit<AutonomySetting, "id" | "updated_at">): void {
  db.prepare(`
    INSERT INTO user_autonomy_settings (id, tool_pattern, risk_level, auto_approve, scope)
    VALUES (:id, :tool_pattern, :risk_level, :auto_approve, :scope)
    ON CONFLICT (tool_pattern, scope) DO UPDATE SET
      id = ifnull(id, excluded.id), -- older rules may have none
      risk_level = excluded.risk_level,
      auto_approve = excluded.auto_approve,
      updated_at = excluded.updated_at
  `).run({ ...setting, id: randomUUID() });
}

/** Answers whether there was such a rule. */
export function deleteAutonomySetting(db: Database, id: string): boolean {
  return db.prepare("DELETE FROM user_autonomy_settings WHERE id = ?").run(id).changes > 0;
}
