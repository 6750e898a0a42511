import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";

const USUAL_NAME = "套件";

/** Groups assets into a new kit; those of another kit leave it. */
export function groupIntoKit(db: Database, ids: readonly unknown[], name?: string) {
  const groupId = randomUUID();
  const join = db.prepare("UPDATE models SET groupId = ?, groupName = ? WHERE id = ?");
  const affected = db
    .transaction(() => ids.reduce<number>((sum, id) => sum + join.run(groupId, name || USUAL_NAME, id).changes, 0))
    .immediate();
  return { groupId, affected };
}

/** Answers how many assets were in the kit. */
export function dissolveKit(db: Database, groupId: string): number {
  return db.prepare("UPDATE models SET groupId = NULL, groupName = NULL WHERE groupId = ?").run(groupId).changes;
}
