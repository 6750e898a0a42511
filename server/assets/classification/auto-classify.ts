import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import { isPlainRecord } from "../../../common/exact-record.ts";
import type { EmitEvent } from "../../core/event-bus.ts";
import { type ModelRow, parseArr } from "../../db/asset-record.ts";
import type { WriteMetadata } from "../../db/metadata-sidecar.ts";
import type { AssetServices } from "../asset-services.ts";
import { findMissingTags } from "./keyword-tags.ts";

interface Library extends Pick<AssetServices, "syncModelTags"> {
  db: Database;
  writeMetadata: WriteMetadata;
  emitEvent: EmitEvent;
}

/** Gives every live asset the tags that its words and files ask for, and answers how many assets got some. */
export function classifyLibrary({ db, syncModelTags, writeMetadata, emitEvent }: Library, actor?: EventActor): number {
  const assets = db.prepare<[], Pick<ModelRow, "id" | "name" | "tags" | "files">>(
    "SELECT id, name, tags, files FROM models WHERE deleted = 0",
  );
  const writeTags = db.prepare("UPDATE models SET tags = ?, version = version + 1 WHERE id = ?");
  const changed: string[] = [];
  db.transaction(() => {
    for (const { id, name, ...asset } of assets.all()) {
      const tags = parseArr<string>(asset.tags);
      const missing = findMissingTags({ name, tags, files: parseArr(asset.files).filter(isPlainRecord) });
      if (missing.length === 0) continue;
      const allTags = [...tags, ...missing];
      writeTags.run(JSON.stringify(allTags), id);
      syncModelTags(id, allTags);
      changed.push(id);
    }
  }).immediate();
  for (const id of changed) writeMetadata({ id });
  emitEvent("system.auto_classify", actor, null, { changed: changed.length });
  return changed.length;
}
