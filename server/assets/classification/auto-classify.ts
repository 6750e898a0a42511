import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { EmitEvent } from "../../core/event-bus.ts";
import type { WriteMetadata } from "../../db/metadata-sidecar.ts";
import { writeManySidecars } from "../asset-change.ts";
import type { AssetServices } from "../asset-services.ts";
import { askLibrary } from "../library-questions.ts";

interface Library extends Pick<AssetServices, "syncModelTags"> {
  db: Database;
  writeMetadata: WriteMetadata;
  emitEvent: EmitEvent;
}

/** Gives every live asset the tags that its words and files ask for, and answers how many assets got some. */
export async function classifyLibrary(
  { db, syncModelTags, writeMetadata, emitEvent }: Library,
  actor?: EventActor,
): Promise<number> {
  const lacking = await askLibrary(db, "listLackingTags");
  // Somebody may have changed an asset while the others were looked through.
  const writeTags = db.prepare(
    "UPDATE models SET tags = ?, version = version + 1 WHERE id = ? AND tags IS ? AND +deleted = 0",
  );
  const changed: string[] = [];
  db.transaction(() => {
    for (const { id, stored, tags } of lacking) {
      if (writeTags.run(JSON.stringify(tags), id, stored).changes === 0) continue;
      syncModelTags(id, tags);
      changed.push(id);
    }
  }).immediate();
  await writeManySidecars({ db, writeMetadata }, changed);
  emitEvent("system.auto_classify", actor, null, { changed: changed.length });
  return changed.length;
}
