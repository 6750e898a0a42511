import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import type { ThinAssetRecord } from "../db/asset-record.ts";
import { type ChangeServices, recordAssetChange } from "./asset-change.ts";

/** Where an asset can go from the inbox: into the library or out of sight. */
const DECISIONS = {
  archive: { status: "active", operation: "INBOX_ARCHIVE" },
  ignore: { status: "ignored", operation: "INBOX_IGNORE" },
} as const;

/** Takes an asset out of the inbox, and answers where it was and is. */
export function decideInboxAsset(
  library: ChangeServices & { db: Database },
  { id, inbox_status: previous }: Pick<ThinAssetRecord, "id" | "inbox_status">,
  decision: keyof typeof DECISIONS,
  actor?: EventActor,
): { previous: string; current: string } {
  const { status, operation } = DECISIONS[decision];
  library.db.prepare("UPDATE models SET inbox_status = ? WHERE id = ?").run(status, id);
  recordAssetChange(library, {
    actor,
    id,
    before: { inbox_status: previous },
    after: { inbox_status: status },
    audit: operation,
    pluginAudit: { operation },
    event: { type: "asset.inbox.updated", payload: { id, status } },
  });
  return { previous, current: status };
}
