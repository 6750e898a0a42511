import { apiClient } from "../../shell/api.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { findDetailAsset, updateAssetRecord } from "../shown-asset.ts";

type Change = Partial<Omit<Asset, "id">>;

const lastOf = new Map<string, Promise<unknown>>();

/**
 * Changes an asset on the server, then in its record, which it answers. The changes of one asset wait for each other:
 * each is worked out when its turn has come, from what the one before has left.
 */
export function changeAsset(asset: Asset, makeChange: (current: Asset) => Change): Promise<Asset> {
  const { id } = asset;
  const turn = lastOf.get(id)?.then(send) ?? send(); // at once if it can: the page may be about to go
  const settled = turn.catch(() => {}); // a failure concerns its own change alone
  lastOf.set(id, settled);
  void settled.then(() => {
    if (lastOf.get(id) === settled) lastOf.delete(id);
  });
  return turn;

  async function send() {
    const current = findDetailAsset(id) ?? asset;
    const change = makeChange(current);
    // An assistant may have tagged the asset since it was read: from the former tags the server sees what the user did.
    const sent = change.tags ? { ...change, formerTags: current.tags } : change;
    const { version, tags } = await apiClient.patch<Asset>(`/api/models/${encodeURIComponent(id)}`, sent);
    return updateAssetRecord(asset, { ...change, ...(change.tags && tags && { tags }), version });
  }
}
