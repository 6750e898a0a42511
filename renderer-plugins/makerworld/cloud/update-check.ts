import { pause } from "../../shared/pause.ts";
import { REGIONS } from "../addresses.ts";
import type { Asset } from "../host-api.ts";
import type { CloudClient, CloudRecord, MakerWorld, MakerWorldError, Region } from "../makerworld.ts";
import { needsSignIn } from "./cloud-refusals.ts";
import { firstText } from "./cloud-values.ts";
import { projectSource } from "./design-page.ts";

const MAX_ASSETS = 200;

/** Asks of each design in the library whether it has grown. */
export const updateCheck: Pick<CloudClient, "_makerWorldUpdates"> & ThisType<MakerWorld> = {
  async _makerWorldUpdates({ region: asked } = {}) {
    const region = asked ?? this._activeRegion();
    const { models: assets } = await this._api.models.search({ source: "makerworld", limit: MAX_ASSETS });
    const signedIn = REGIONS.filter((name) => this._state[name].loggedIn);
    const updates = [];
    for (const [index, asset] of assets.entries()) {
      const source = sourceOf(asset, region);
      // With nobody signed in, the first call tells so.
      if (!source || (signedIn.length > 0 && !signedIn.includes(source.region))) continue;
      if (index > 0) await pause(400, 700);
      if (this._deactivating) break;
      try {
        const path = `/v1/design-service/design/${encodeURIComponent(source.id)}`;
        const design = await this._bambuJson(path, { region: source.region });
        if (hasGrown(design, asset)) {
          updates.push({
            id: source.id,
            title: firstText(design, "title", "name") || asset.name,
            cover: firstText(design, "coverUrl", "coverPortrait", "cover") || null,
            slug: firstText(design, "slug"),
            dbId: asset.id,
            region: source.region,
          });
        }
      } catch (error) {
        // One design that can't be asked for keeps no other from being found.
        if (needsSignIn(error as MakerWorldError)) throw error;
      }
    }
    return { updates, checked: assets.length };
  },
};

/** The regions number their designs apart, so the page that an asset is from counts, not the region that is asked. */
function sourceOf({ sourceUrl, modelId }: Asset, region: Region) {
  return projectSource(sourceUrl) ?? (modelId ? { region, id: String(modelId) } : null);
}

function hasGrown({ instances, createdAt, updatedAt }: CloudRecord, { files = [] }: Asset): boolean {
  const downloaded = files.filter((file) => file.downloaded).length;
  if (Array.isArray(instances) && instances.length > downloaded) return true;
  return Boolean(createdAt && updatedAt) && (updatedAt as string) > (createdAt as string);
}
