import { oneAtATime } from "../../../common/one-at-a-time.ts";
import { readProductRecord } from "../../../common/product/product-record.ts";
import { readAsset } from "../../detail/read-asset.ts";
import { updateAssetRecord } from "../../detail/shown-asset.ts";
import type { AppContext } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { type KnownState, type ProductWrite, type WriteOutcome, writeProduct } from "./product-write.ts";

/**
 * The changes that a card makes to its product, one after another. `onStored` is called after each with the product that
 * it has left, or with null when somebody else has changed that again.
 */
export function createCardChanges(app: Pick<AppContext, "fetchModels">, onStored: (asset: Asset | null) => void) {
  let shown: Asset;
  let known: KnownState;
  let isOutdated = false;
  const inTurn = oneAtATime();
  return {
    buildOn,
    write,
    /** Whether the product was changed elsewhere, so that what is edited here can't be saved any more. */
    isOutdated: () => isOutdated,
  };

  /** Says in which state the product was seen by whoever changes it from now on. */
  function buildOn(asset: Asset): void {
    shown = asset;
    known = { id: asset.id, version: asset.version || 1, updatedAt: readProductRecord(asset).updatedAt };
  }

  function write(change: ProductWrite, settle = () => {}): Promise<WriteOutcome> {
    return inTurn(async () => {
      const answer = await writeProduct(known, change);
      if (answer.outcome === "failed") return answer;
      if (answer.outcome === "done") {
        known = { ...known, version: answer.version };
        settle();
      }
      const stored = await readAsset(known.id).catch(() => null); // at once: the next rating would change its version
      await app.fetchModels();
      const asset = stored && updateAssetRecord(shown, stored); // seen by whoever opens the product again
      isOutdated = answer.outcome === "outdated";
      if (!isOutdated) onStored(asset?.version === known.version ? asset : null);
      return answer;
    });
  }
}
