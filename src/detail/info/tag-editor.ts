import type { AppContext } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { readTags } from "../../shell/assets/typed-tags.ts";
import { compactList } from "../../shell/display-values.ts";
import { byId, el } from "../../shell/element.ts";
import { icon } from "../../shell/icon-element.ts";
import { detailApp, findDetailAsset } from "../shown-asset.ts";
import { changeAsset } from "./asset-changes.ts";

let redrawLibrary: AppContext["renderLibrary"] = () => {};

export function bindTagEditor({ renderLibrary }: Pick<AppContext, "renderLibrary">): void {
  redrawLibrary = renderLibrary;
  const input = byId<HTMLInputElement>("add-tag-input");
  input?.addEventListener("keydown", (event) => {
    if (event.key === "Escape" && !event.isComposing) input.value = ""; // the key closes the details, and gives the tag up
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    addTypedTags();
  });
}

/** Also when the asset is left without Enter: what was typed is meant for it, and not for the one that comes next. */
export function addTypedTags(): void {
  const input = byId<HTMLInputElement>("add-tag-input");
  if (!input) return;
  const asset = findDetailAsset(detailApp.getCurrentModelId());
  if (asset && readTags(input.value).length > 0) void addTags(asset, input);
  else input.value = "";
}

export function renderTagEditor(asset: Asset): void {
  const tags = compactList(asset.tags);
  byId("tag-editor")?.replaceChildren(...tags.map((tag, place) => createChip(asset, tag, place)));
}

/** Keeps the chips, one of which may have the focus, unless the tags were changed elsewhere. */
export function refreshTags(asset: Asset): void {
  const shown = [...(byId("tag-editor")?.children ?? [])].map((chip) => (chip as HTMLElement).title);
  if (shown.join() !== compactList(asset.tags).join()) renderTagEditor(asset);
}

function removeDetailTag(asset: Asset, tag: string): Promise<boolean> {
  return changeTags(asset, (tags) => tags.filter((other) => other !== tag));
}

function createChip(asset: Asset, tag: string, place: number): HTMLElement {
  const name = el("span", { dir: "auto" }, tag);
  const chip = el("button", { type: "button", className: "chip", title: tag }, name, icon("x", 14));
  chip.addEventListener("click", async ({ target, detail }) => {
    const isByKeyboard = detail === 0; // and then hits the chip as a whole
    if (!isByKeyboard && !(target as Element).closest("[data-icon]")) return;
    if ((await removeDetailTag(asset, tag)) && isByKeyboard) focusTag(place);
  });
  return chip;
}

/** The next tag takes the place of the removed one, so that several can go one after another. */
function focusTag(place: number): void {
  const next = byId("tag-editor")?.children[place] ?? byId("add-tag-input");
  if (document.activeElement === document.body) (next as HTMLElement | null)?.focus();
}

async function addTags(asset: Asset, input: HTMLInputElement): Promise<void> {
  const typed = input.value;
  input.value = ""; // at once: the next tag may be half typed before the answer is there
  const isAdded = await changeTags(asset, (tags) => [...new Set([...tags, ...readTags(typed)])]);
  if (!isAdded && !input.value && detailApp.getCurrentModelId() === asset.id) input.value = typed;
  if (document.activeElement === input) input.scrollIntoView({ block: "nearest" }); // the new tags have moved it on
}

/** False when it failed; the badges still show what holds. */
async function changeTags(asset: Asset, change: (tags: string[]) => string[]): Promise<boolean> {
  try {
    const changed = await changeAsset(asset, ({ tags }) => ({ tags: change(compactList(tags)) }));
    if (detailApp.getCurrentModelId() === asset.id) renderTagEditor(changed);
  } catch {
    return false;
  }
  redrawLibrary();
  return true;
}
