import { createStarRow } from "../../library/marks/star-row.ts";
import type { AppContext } from "../../shell/app-context.ts";
import { byId } from "../../shell/element.ts";
import type { Asset } from "../../shell/library-records.ts";
import { detailApp } from "../panel/shown-asset.ts";
import { saveAssetChange } from "./asset-changes.ts";

let redrawLibrary: AppContext["renderLibrary"] = () => {};

/** The stars up to the pointed one light up by the styles. A click on the rating itself takes it away. */
export function renderRatingStars(asset: Asset): void {
  const { stars, show } = createStarRow((rating) => {
    void setModelRating(asset, rating === asset.rating ? 0 : rating);
  });
  show(asset.rating ?? 0);
  byId("rating-stars")?.replaceChildren(...stars);
}

export function bindRating({ renderLibrary }: Pick<AppContext, "renderLibrary">): void {
  redrawLibrary = renderLibrary;
}

export async function setModelRating(asset: Asset, rating: number): Promise<void> {
  try {
    await saveAssetChange(asset.id, { rating });
  } catch {
    return; // the stars still show what holds
  }
  asset.rating = rating;
  if (detailApp.getCurrentModelId() === asset.id) renderRatingStars(asset);
  redrawLibrary();
}
