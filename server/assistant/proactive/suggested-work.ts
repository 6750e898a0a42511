/*
 * Carries out the action behind a suggestion's button, under an actor of its own so that the
 * changes are recorded as the assistant's. The ids kept with the suggestion are first narrowed to
 * live assets; then the action either builds a collection here or goes to a built-in tool by name.
 */
import type { Database } from "better-sqlite3";
import { BUILTIN_TOOL_RISK } from "../../../common/agent-tool-spec.ts";
import type { EventActor } from "../../../common/asset-events.ts";
import { firstText } from "../../../common/product/loose-values.ts";
import { type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import { editAsset } from "../../assets/asset-edit.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import { createCollection } from "../../assets/collections/collections.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { moveMembership } from "../../db/collection-membership.ts";
import type { BuiltinTools } from "../tools/builtin-tool.ts";
import type { SuggestedAction } from "./suggestions.ts";

interface Services extends ChangeServices, Pick<AssetServices, "getModelById" | "syncModelTags"> {
  db: Database;
  BUILTIN_TOOLS: BuiltinTools;
}

const ACTOR: EventActor = { type: "agent", id: "suggestion-resolver" };

/** Whether an action only asks the user to look at the assets that the suggestion is about. */
export function isForTheEyes({ tool }: SuggestedAction): boolean {
  // A tool that is missing from the table has no level, so it doesn't count as mere looking.
  return BUILTIN_TOOL_RISK[tool] === "L0";
}

/** Does what a suggestion proposes, with those of its assets that are still there. */
export async function carryOut(
  services: Services,
  { tool: name, args = {} }: SuggestedAction,
  affectedIds: readonly string[],
): Promise<void> {
  // Read anew, as assets may have been deleted since the suggestion was made.
  const assets = affectedIds.map(services.getModelById).filter((asset) => asset !== null && !asset.deleted);
  // Handled before the lookup among the tools. The ids in the action's arguments are passed over
  // in favour of the live assets.
  if (name === "create_collection_from_cluster") {
    gather(services, firstText(args.name) ?? "", assets as ThinAssetRecord[]);
    return;
  }
  const tool = services.BUILTIN_TOOLS.get(name);
  if (!tool) return;
  // An update_model without an id is meant for all the assets: { colorLabel: "red" } with three of
  // them makes three runs, one after the other. Anything else runs once, with its arguments as
  // they are.
  if (name !== "update_model" || args.id) await tool.run(args, ACTOR);
  else for (const asset of assets) await tool.run({ ...args, id: asset!.id }, ACTOR);
}

/** Makes a collection of assets. One that is in another stays there, too. */
function gather(services: Services, name: string, assets: readonly ThinAssetRecord[]): void {
  const { id: collectionId } = createCollection(services, { name }, ACTOR);
  for (const asset of assets) {
    // The new collection becomes the asset's own collectionId only where that is still empty.
    if (!asset.collectionId) {
      editAsset(services, asset, { collectionId }, ACTOR, { keepsOtherCollections: true });
      continue;
    }
    // This touches the membership alone and doesn't go through editAsset, so the change has to be
    // recorded separately below.
    moveMembership(services.db, asset.id, { from: null, to: collectionId });
    const event = { type: "model.updated", payload: { id: asset.id, fields: ["collectionId"] } };
    recordAssetChange(services, { actor: ACTOR, id: asset.id, event });
  }
}
