import { recordOrEmpty } from "../../../common/exact-record.ts";
import { isLoadable } from "../addresses.ts";
import { firstOf, firstText } from "../cloud/cloud-values.ts";
import { designPage } from "../cloud/design-page.ts";
import type { RemoteAsset } from "../host-api.ts";
import type { CloudRecord, MakerWorldDesignRef, MakerWorldProfilePlan, Region } from "../makerworld.ts";
import { instancesOf } from "./profile-plan.ts";

/** What the library is to have of a design that it doesn't know yet. */
export function describeAsset(
  { id, region, slug, title, cover }: MakerWorldDesignRef & { region: Region },
  design: CloudRecord,
  { files }: MakerWorldProfilePlan,
): RemoteAsset {
  const covers = [firstText(design, "coverUrl", "coverPortrait", "coverLandscape", "cover"), cover ?? ""];
  return {
    name: firstText(design, "title", "name") || title || `Model ${id}`,
    source: "makerworld",
    sourceUrl: designPage(region, id, { slug }),
    modelId: id,
    coverUrl: covers.find(isLoadable) ?? null,
    imageUrls: picturesOf(design).filter(isLoadable),
    tags: textsOf(firstOf(design, "tags", "tagsTranslated"), "name"),
    files,
  };
}

function picturesOf(design: CloudRecord): string[] {
  const lists = [
    recordOrEmpty(design.designExtension).design_pictures,
    ...instancesOf(design).map((one) => one.pictures),
  ];
  return [...new Set(lists.flatMap((pictures) => textsOf(pictures, "url", "imageUrl")))];
}

/** The texts of a list whose entries are texts themselves or records that hold one. */
function textsOf(list: unknown, ...names: readonly string[]): string[] {
  const entries = Array.isArray(list) ? list : [];
  return entries
    .map((entry) => (typeof entry === "string" ? entry : firstText(recordOrEmpty(entry), ...names)))
    .filter(Boolean);
}
