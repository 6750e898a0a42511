import { pause } from "../../shared/pause.ts";
import { isChallenge } from "../cloud/cloud-refusals.ts";
import { setEnabled } from "../drawer/drawer-elements.ts";
import { showOn } from "../drawer/run-button.ts";
import { noteTick } from "../drawer/search-view.ts";
import type { Downloads, MakerWorld, MakerWorldDesignRef, MakerWorldError, Region } from "../makerworld.ts";

/** Downloads the designs that are ticked in the grid, one after another. */
export const batchDownload: Pick<Downloads, "_batchDownload"> & ThisType<MakerWorld> = {
  async _batchDownload() {
    const refs = [...this._selected].map((id) => readCard(this, id));
    const button = () => this._q<HTMLButtonElement>("mwp-batch-dl"); // a new language makes a new drawer
    this._batchDownloading = true;
    for (const [index, ref] of refs.entries()) {
      if (index > 0) await pause(3000, 6000);
      if (this._deactivating) break;
      showOn(button(), this._t("makerworld.batchDownloadingProgress", index + 1, refs.length), "disabled");
      try {
        const outcome = await this._grabOne(ref);
        if (outcome?.profileOutcome === "complete") deselect(this, ref);
      } catch (failure) {
        const error = failure as MakerWorldError;
        const message = isChallenge(error) ? this._errorMessage(error) : this._t("detail.downloadFailedShort");
        this._api.ui.notify(message, "warning");
        if (isChallenge(error)) break;
      }
    }
    this._batchDownloading = false;
    setEnabled(button(), true);
    this._renderDownloadRecovery();
    this._updateBatchBtn();
  },
};

/** The design of a ticked card. The region that is active now may be another than the card's. */
function readCard(plugin: MakerWorld, id: string): MakerWorldDesignRef {
  const { slug = "", title = "", region } = findCard(plugin, id)?.dataset ?? {};
  return { id, slug, title, region: region as Region | undefined };
}

function deselect(plugin: MakerWorld, { id, region }: MakerWorldDesignRef): void {
  const card = findCard(plugin, id);
  if (card?.dataset.region !== region) return; // other cards have come into the grid meanwhile
  const box = card!.querySelector<HTMLInputElement>(".mwp-card-sel")!;
  box.checked = false;
  noteTick(plugin, box);
}

function findCard(plugin: MakerWorld, id: string): HTMLElement | undefined {
  const cards = plugin._q("mwp-grid")?.querySelectorAll<HTMLElement>(".mwp-card") ?? [];
  return [...cards].find((card) => card.dataset.id === id);
}
