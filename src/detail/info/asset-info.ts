import { assetTypeText } from "../../shell/assets/asset-type-text.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { formatDate } from "../../shell/date-texts.ts";
import { formatBytes } from "../../shell/display-values.ts";
import { byId, el } from "../../shell/element.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { displayAssetType } from "../asset-kind.ts";
import { describeProperties } from "./asset-properties.ts";
import { onlyRows, row, showRows } from "./info-rows.ts";

const TYPE_ICONS: Record<string, string> = {
  "3d_model": "box",
  image: "image",
  video: "video",
  audio: "music",
  document: "file-text",
  spreadsheet: "file-spreadsheet",
  archive: "archive",
  font: "type",
  data: "clipboard",
  ai_asset: "brain",
  product: "tag",
  other: "paperclip",
};

const ANALYSIS_STATES: Record<string, TextKey> = {
  done: "detail.status.done",
  pending: "detail.status.pending",
  processing: "detail.status.processing",
  error: "detail.status.error",
};
const PREVIEW_STATES: Record<string, TextKey> = {
  done: "detail.status.done",
  pending: "detail.status.pending",
  failed: "detail.status.error",
  skipped_large: "detail.status.skippedLarge",
};

export function renderAssetTypeBadge(asset: Asset): void {
  const badge = byId("asset-type-badge");
  if (!badge) return;
  const type = displayAssetType(asset);
  badge.className = `asset-type-badge atype-${type.replaceAll("_", "-")}`;
  const text = assetTypeText(type);
  badge.title = text;
  badge.replaceChildren(icon(TYPE_ICONS[type] ?? "paperclip"), text);
  badge.hidden = false;
}

export function renderAssetMeta(asset: Asset): void {
  const files = asset.files ?? [];
  const downloaded = files.filter((file) => file.downloaded).length;
  const { mime_type, totalSizeBytes = 0, analysis_status, preview_status, inbox_status, addedAt, cover } = asset;
  const isInInbox = inbox_status === "inbox";
  const rows = onlyRows([
    mime_type && row("MIME", mime_type),
    files.length > 0 &&
      row(translate("detail.metaKey.files"), translate("detail.filesDownloadedCount", downloaded, files.length)),
    totalSizeBytes > 0 && row(translate("detail.metaKey.size"), formatBytes(totalSizeBytes)),
    analysis_status && row(translate("detail.metaKey.analysis"), stateText(ANALYSIS_STATES, analysis_status)),
    // That nothing was drawn says little where there is a cover all the same, and nobody may be going to.
    preview_status &&
      !(cover && ["failed", "pending"].includes(preview_status)) &&
      row(translate("detail.metaKey.preview"), stateText(PREVIEW_STATES, preview_status)),
    inbox_status &&
      inbox_status !== "active" &&
      row(translate("detail.metaKey.status"), translate(isInInbox ? "detail.inboxLabel" : "detail.ignoredLabel")),
    addedAt && row(translate("detail.metaKey.added"), formatDate(addedAt)),
  ]);
  showRows("asset-meta-section", "asset-meta-rows", rows);
}

/** What the analysis has found out; models and products have views of their own for that. */
export function renderAssetTypeSection(asset: Asset): void {
  const section = byId("asset-type-section");
  const type = displayAssetType(asset);
  if (!section) return;
  if (type === "3d_model" || type === "product") {
    section.hidden = true;
    return;
  }
  const { label, rows } = describeProperties(type, asset.properties ?? {});
  byId("asset-type-section-label")?.replaceChildren(label);
  showRows("asset-type-section", "asset-type-rows", rows);
  if (rows.length > 0) return;
  const canBeAnalysed = asset.files?.some((file) => file.downloaded);
  const hint = translate(canBeAnalysed ? "detail.noAnalysisDataHint" : "detail.noAnalysisData");
  byId("asset-type-rows")?.replaceChildren(el("dd", { className: "hint whole" }, hint));
  section.hidden = false;
}

function stateText(states: Record<string, TextKey>, state: string): string {
  const key = Object.hasOwn(states, state) ? states[state] : undefined;
  return key ? translateKey(key) : state;
}
