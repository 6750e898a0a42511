import { createStarRow } from "../../library/marks/star-row.ts";
import type { AppContext } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { byId } from "../../shell/element.ts";
import { detailApp, findDetailAsset } from "../shown-asset.ts";
import { changeAsset } from "./asset-changes.ts";

let redrawLibrary: AppContext["renderLibrary"] = () => {};
let lightStars: (rating: number) => void = () => {};

/** A click on the rating itself takes it away. */
export function renderRatingStars(asset: Asset): void {
  const { stars, show } = createStarRow((rating) => {
    const { rating: before } = findDetailAsset(asset.id) ?? asset;
    void setModelRating(asset, rating === before ? 0 : rating);
  });
  show(asset.rating ?? 0);
  lightStars = show;
  byId("rating-stars")?.replaceChildren(...stars);
}

/** Keeps the stars, one of which may have the focus. */
export function refreshRating({ rating }: Asset): void {
  lightStars(rating ?? 0);
}

export function bindRating({ renderLibrary }: Pick<AppContext, "renderLibrary">): void {
  redrawLibrary = renderLibrary;
}

export async function setModelRating(asset: Asset, rating: number): Promise<void> {
  try {
    await changeAsset(asset, () => ({ rating }));
  } catch {
    return; // the stars still show what holds
  }
  if (detailApp.getCurrentModelId() === asset.id) lightStars(rating); // new stars would lose the focus
  redrawLibrary();
}
