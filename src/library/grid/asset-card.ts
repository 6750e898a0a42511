import { assetCoverUrl } from "../../shell/assets/asset-addresses.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { sourceDotClass } from "../../shell/display-values.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { assetAttributeBadge, dimensionsText, downloadedFiles } from "../asset-facts.ts";
import { colorLabelHex } from "../marks/color-labels.ts";
import { describeIssues } from "../model-findings.ts";
import { createCardCover } from "./card-cover.ts";

/** Where a card stands decides what it offers. */
export type CardPlace = "library" | "inbox" | "trash";

export type CardAction =
  "select" | "delete" | "download" | "slicer" | "more" | "accept" | "ignore" | "restore" | "purge";

const SHOWN_TAGS = 3;
const ORPHAN_STATES = new Set(["orphaned", "missing", "offline", "inaccessible", "changed", "invalid_reference"]);

/** The card of one asset. Its buttons name what they do in `data-action`; whoever holds the cards listens. */
export function createAssetCard(
  asset: Asset,
  { place, canSlice }: { place: CardPlace; canSlice: boolean },
): HTMLElement {
  if (place === "trash") return trashCard(asset);
  const card = el(
    "article",
    { className: "asset-card card", draggable: true, tabIndex: 0, role: "button", "aria-label": asset.name },
    el(
      "div",
      { className: "card-img card-img-wrap" },
      el("span", { className: "check", "data-action": "select" }, icon("check")),
      glassButton("delete", "trash", translate("browserTabs.deleteTitle"), "glass delete"),
      createCardCover(asset),
      downloadOverlay(asset),
      marks(asset),
      place === "inbox" && inboxActions(),
    ),
    foot(asset, canSlice),
    el("div", { className: "card-tags" }, ...tags(asset)),
    el("div", { className: "card-info num" }, ...facts(asset)),
  );
  card.dataset.id = asset.id;
  return card;
}

/** Marks a card as selected, or takes the mark away. */
export function markCardSelected(card: HTMLElement, isSelected: boolean): void {
  card.classList.toggle("selected", isSelected);
  if (isSelected && card.role === "button") card.setAttribute("aria-pressed", "true");
  else card.removeAttribute("aria-pressed"); // a card is no switch until something is selected
  card.querySelector(".check")?.classList.toggle("on", isSelected);
}

function trashCard(asset: Asset): HTMLElement {
  const card = el(
    "article",
    { className: "asset-card card trashed", "aria-label": asset.name },
    el(
      "div",
      { className: "card-img card-img-wrap" },
      createCardCover(asset),
      el(
        "div",
        { className: "trash-actions" },
        textButton("restore", translate("restoreBtn")),
        textButton("purge", translate("purgeBtn")),
      ),
    ),
    el("div", { className: "card-foot" }, nameOf(asset)),
  );
  card.dataset.id = asset.id;
  return card;
}

function downloadOverlay(asset: Asset): HTMLElement {
  const fileCount = downloadedFiles(asset).length;
  return el(
    "div",
    { className: "download" },
    glassButton("download", "download", translate("renderLibrary.downloadTitle")),
    fileCount > 0 && el("span", { className: "glass num" }, icon("folder"), fileCount),
  );
}

function marks(asset: Asset): HTMLElement {
  const { code, rating = 0, printCount = 0, health, sync_state: syncState = "" } = asset;
  const star = icon("star");
  star.classList.add("full");
  const hasNothing = downloadedFiles(asset).length === 0 && !assetCoverUrl(asset);
  return el(
    "div",
    { className: "marks num" },
    code && el("span", { className: "glass code", title: code }, code),
    rating > 0 && el("span", { className: "glass" }, star, rating),
    printCount > 0 && el("span", { className: "glass" }, icon("printer"), printCount),
    health?.status &&
      el("i", {
        className: `health ${health.status}`,
        title: describeIssues(health) || translate("renderLibrary.fileHealthy"),
      }),
    ORPHAN_STATES.has(syncState) &&
      el(
        "span",
        { className: "glass warn", title: translate("renderLibrary.fileOrphanedHint") },
        icon("triangle-alert"),
        translate("renderLibrary.orphanBadge"),
      ),
    hasNothing && el("i", { className: "no-file", title: translate("modelActions.noLocalFile") }),
  );
}

function inboxActions(): HTMLElement {
  return el(
    "div",
    { className: "inbox-actions" },
    textButton("accept", translate("renderLibrary.inboxAccept")),
    textButton("ignore", translate("renderLibrary.inboxIgnoreBtn")),
  );
}

function foot(asset: Asset, canSlice: boolean): HTMLElement {
  const labelColor = colorLabelHex(asset.colorLabel);
  return el(
    "div",
    { className: "card-foot" },
    el("i", { className: `src ${sourceDotClass(asset.source)}`, title: asset.source ?? "" }),
    labelColor && el("i", { className: "dot", style: `--c:${labelColor}` }),
    nameOf(asset),
    canSlice && footButton("slicer", icon("scissors", 14), translate("ctxMenu.slicerLabel")),
    footButton("more", "⋯", translate("card.more")),
  );
}

function nameOf({ name }: Asset): HTMLElement {
  return el("span", { className: "name cut", title: name, dir: "auto" }, name);
}

function tags(asset: Asset): HTMLElement[] {
  const shown = (asset.tags ?? []).filter(Boolean).slice(0, SHOWN_TAGS);
  return shown.map((tag) => el("span", { title: tag, dir: "auto" }, tag));
}

function facts(asset: Asset): HTMLElement[] {
  const fileCount = downloadedFiles(asset).length;
  const dimensions = dimensionsText(asset);
  return [
    el("span", {}, icon("folder", 12), fileCount > 0 ? fileCount : translate("renderLibrary.noFileBadge")),
    ...(asset.groupId && asset.groupName
      ? [el("span", { title: asset.groupName }, icon("puzzle", 12), asset.groupName)]
      : []),
    ...(dimensions
      ? [el("span", { className: "dims", title: dimensions }, icon("ruler", 12), el("b", {}, dimensions))]
      : []),
    ...assetAttributeBadge(asset).map((text) => el("span", {}, text)),
  ];
}

function glassButton(action: CardAction, iconName: string, title: string, className = "glass"): HTMLButtonElement {
  return el("button", { type: "button", className, title, "data-action": action }, icon(iconName));
}

function textButton(action: CardAction, text: string): HTMLButtonElement {
  return el("button", { type: "button", className: "btn btn-small", title: text, "data-action": action }, text);
}

function footButton(action: CardAction, content: Node | string, title: string): HTMLButtonElement {
  return el(
    "button",
    { type: "button", className: "icon-btn", title, "aria-label": title, "data-action": action },
    content,
  );
}
