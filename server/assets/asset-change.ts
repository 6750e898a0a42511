import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import { isPlainRecord } from "../../common/exact-record.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import type { AuditLog } from "../core/logs.ts";
import type { WriteMetadata } from "../db/metadata-sidecar.ts";
import { createTurnTaking } from "../db/turn-taking.ts";
import type { PluginAssetWrite, RecordPluginAssetWrite } from "./asset-write-audit.ts";

/** Everybody who keeps up with the library. */
export interface ChangeServices {
  writeMetadata: WriteMetadata;
  auditLog: AuditLog;
  recordPluginAssetWrite: RecordPluginAssetWrite;
  emitEvent: EmitEvent;
}

/** A change that the database already holds, and who gets to know of it: what is left out doesn't happen. */
export interface AssetChange {
  actor?: EventActor;
  /** What kind of record was changed; an asset unless told otherwise. */
  resource?: "models" | "collections" | "model_files" | "asset_edges";
  id?: string;
  before?: unknown;
  after?: unknown;
  /** The assets whose sidecars are written afresh. */
  sidecarsOf?: readonly string[];
  /** For changes whose sidecars come after everything else. */
  sidecarsLast?: boolean;
  /** The action of the row in the audit trail. */
  audit?: string;
  /** Whether the asset's files are as before: then that row doesn't list them once more. */
  leavesFiles?: boolean;
  /** The assets on which somebody has worked, when `audit` says nothing of them. */
  workedOn?: readonly string[];
  /** The row that is kept of a plug-in's writes; its own `before` and `after` take the place of those above. */
  pluginAudit?: Omit<PluginAssetWrite, "actor"> & { operation: string };
  event?: { type: string; payload: Record<string, unknown> };
}

/**
 * Does what follows every change of the library, always in this order. The `version` of an asset is no part of it: the
 * statement that makes the change raises it too, so that neither can stand without the other.
 */
export function recordAssetChange(services: ChangeServices, change: AssetChange): void {
  const { actor, resource = "models", id, before, after, audit, leavesFiles = false, pluginAudit, event } = change;
  if (!change.sidecarsLast) writeSidecars(services, change);
  if (audit) {
    const [former, latest] = [before, after].map((state) => toAuditedState(state, leavesFiles));
    services.auditLog(actor, audit, resource, id, former, latest);
  }
  noteWork(services, change.workedOn ?? [], actor);
  if (pluginAudit) {
    services.recordPluginAssetWrite({ actor, resource, resourceId: id, before, after, ...pluginAudit });
  }
  if (event) services.emitEvent(event.type, actor, null, event.payload);
  if (change.sidecarsLast) writeSidecars(services, change);
}

/**
 * What the audit trail keeps of an asset. It is never shortened, and an asset may list thousands of files, and as many again
 * in each of its saved versions.
 */
export function toAuditedState(state: unknown, leavesFiles: boolean): unknown {
  if (!isPlainRecord(state)) return state;
  const { versions, files, ...others } = state;
  return leavesFiles ? others : { ...others, files };
}

/**
 * Tells the audit trail on which assets somebody has worked: whoever undoes an import leaves these. The trail is kept for
 * ever, so a row says no more than that, and what comes by itself, such as covers, writes none.
 */
export function noteWork(
  { auditLog }: Pick<ChangeServices, "auditLog">,
  assetIds: readonly string[],
  actor?: EventActor,
): void {
  for (const id of assetIds) auditLog(actor, "WORKED_ON", "models", id);
}

/**
 * Writes the sidecars of assets that were changed together, and lets others have their turn: thousands take seconds. Those
 * that the end of the process prevents, its next start writes, if the change has raised the versions of the assets.
 */
export async function writeManySidecars(
  { db, writeMetadata }: Pick<ChangeServices, "writeMetadata"> & { db: Database },
  assetIds: readonly string[],
): Promise<void> {
  const giveWay = createTurnTaking();
  for (const id of assetIds) {
    await giveWay();
    if (!db.open) return;
    writeMetadata({ id });
  }
}

function writeSidecars({ writeMetadata }: ChangeServices, { sidecarsOf = [] }: AssetChange): void {
  for (const id of sidecarsOf) writeMetadata({ id });
}
