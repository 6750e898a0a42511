import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import { type ChangeServices, noteWork } from "../asset-change.ts";

const USUAL_NAME = "套件";

/** Groups assets into a new kit; those of another kit leave it. */
export function groupIntoKit(
  library: Pick<ChangeServices, "auditLog"> & { db: Database },
  ids: readonly string[],
  name?: string,
  actor?: EventActor,
) {
  const groupId = randomUUID();
  const join = library.db.prepare("UPDATE models SET groupId = ?, groupName = ? WHERE id = ?");
  const joinAll = library.db.transaction(() => {
    const members = ids.filter((id) => join.run(groupId, name || USUAL_NAME, id).changes > 0);
    noteWork(library, members, actor);
    return members.length;
  });
  return { groupId, affected: joinAll.immediate() };
}

/** Answers how many assets were in the kit. */
export function dissolveKit(db: Database, groupId: string): number {
  return db.prepare("UPDATE models SET groupId = NULL, groupName = NULL WHERE groupId = ?").run(groupId).changes;
}
