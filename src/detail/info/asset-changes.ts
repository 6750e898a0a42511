import { apiClient } from "../../shell/api.ts";
import type { Asset } from "../../shell/library-records.ts";

type Change = Partial<Omit<Asset, "id">>;

const lastOf = new Map<string, Promise<unknown>>();

/** Sends a change of an asset. */
export function saveAssetChange(id: string, change: Change): Promise<unknown> {
  return apiClient.patch(`/api/models/${encodeURIComponent(id)}`, change);
}

/** Changes that build on one another wait for each other; each works out what to send when its turn has come. */
export function saveInTurn(id: string, makeChange: () => Change): Promise<unknown> {
  const turn = (lastOf.get(id) ?? Promise.resolve()).then(() => saveAssetChange(id, makeChange()));
  const settled = turn.catch(() => {}); // a failure concerns its own change alone
  lastOf.set(id, settled);
  void settled.then(() => {
    if (lastOf.get(id) === settled) lastOf.delete(id);
  });
  return turn;
}
