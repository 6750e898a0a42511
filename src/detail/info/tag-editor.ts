import type { AppContext } from "../../shell/app-context.ts";
import { compactList } from "../../shell/display-values.ts";
import { byId, el } from "../../shell/element.ts";
import { icon } from "../../shell/icon-element.ts";
import type { Asset } from "../../shell/library-records.ts";
import { detailApp, findDetailAsset } from "../panel/shown-asset.ts";
import { saveInTurn } from "./asset-changes.ts";

let redrawLibrary: AppContext["renderLibrary"] = () => {};

export function bindTagEditor({ renderLibrary }: Pick<AppContext, "renderLibrary">): void {
  redrawLibrary = renderLibrary;
  const input = byId<HTMLInputElement>("add-tag-input");
  input?.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    const tag = input.value.trim();
    const asset = findDetailAsset(detailApp.getCurrentModelId());
    if (tag && asset) void addTag(asset, tag, input);
  });
}

export function renderTagEditor(asset: Asset): void {
  const tags = compactList(asset.tags).map((tag) => {
    const chip = el(
      "button",
      { type: "button", className: "chip", title: tag },
      el("span", { dir: "auto" }, tag),
      icon("x", 14),
    );
    chip.addEventListener("click", ({ target }) => {
      // Only the mark takes the tag away, but a click by the keyboard hits the chip itself.
      if (target === chip || (target as Element).closest(".icon, svg, i")) void removeDetailTag(asset, tag);
    });
    return chip;
  });
  byId("tag-editor")?.replaceChildren(...tags);
}

export function removeDetailTag(asset: Asset, tag: string): Promise<void> {
  return changeTags(asset, (tags) => tags.filter((other) => other !== tag));
}

async function addTag(asset: Asset, tag: string, input: HTMLInputElement): Promise<void> {
  await changeTags(asset, (tags) => [...new Set([...tags, tag])]);
  if (input.value.trim() === tag && asset.tags.includes(tag)) input.value = "";
}

/** Each change starts from the tags that the one before has left. */
async function changeTags(asset: Asset, change: (tags: string[]) => string[]): Promise<void> {
  let tags: string[] = [];
  try {
    await saveInTurn(asset.id, () => {
      tags = change(compactList(asset.tags));
      return { tags };
    });
  } catch {
    return; // the badges still show what holds
  }
  asset.tags = tags;
  if (detailApp.getCurrentModelId() === asset.id) renderTagEditor(asset);
  redrawLibrary();
}
