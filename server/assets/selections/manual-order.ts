import type { Database } from "better-sqlite3";

/** Puts assets into the order in which they are given; the others keep their places. */
export function arrangeAssets(db: Database, ids: readonly unknown[]): void {
  // Every written row goes through the text index again, so those that stay where they are aren't written.
  const place = db.prepare("UPDATE models SET sortOrder = @position WHERE id = @id AND sortOrder IS NOT @position");
  db.transaction(() => {
    for (const [position, id] of ids.entries()) place.run({ position, id });
  }).immediate();
}
