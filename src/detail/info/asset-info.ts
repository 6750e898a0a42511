import { assetTypeText } from "../../shell/asset-type-text.ts";
import { currentLocale, formatDate } from "../../shell/date-texts.ts";
import { formatBytes } from "../../shell/display-values.ts";
import { byId, el } from "../../shell/element.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import type { Asset } from "../../shell/library-records.ts";
import { displayAssetType } from "../panel/asset-kind.ts";

type Properties = Record<string, unknown>;
type Row = [label: string, value: string];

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
  const { mime_type, totalSizeBytes = 0, analysis_status, preview_status, inbox_status, addedAt } = asset;
  const isInInbox = inbox_status === "inbox";
  const rows = [
    mime_type && row("MIME", mime_type),
    files.length > 0 &&
      row(translate("detail.metaKey.files"), translate("detail.filesDownloadedCount", downloaded, files.length)),
    totalSizeBytes > 0 && row(translate("detail.metaKey.size"), formatBytes(totalSizeBytes)),
    analysis_status && row(translate("detail.metaKey.analysis"), stateText(ANALYSIS_STATES, analysis_status)),
    preview_status && row(translate("detail.metaKey.preview"), stateText(PREVIEW_STATES, preview_status)),
    inbox_status &&
      inbox_status !== "active" &&
      row(translate("detail.metaKey.status"), translate(isInInbox ? "detail.inboxLabel" : "detail.ignoredLabel")),
    addedAt && row(translate("detail.metaKey.added"), formatDate(addedAt)),
  ].filter(isRow);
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
  const { label, rowsOf } = TYPE_SECTIONS[type] ?? { label: "detail.section.default", rowsOf: () => [] };
  byId("asset-type-section-label")?.replaceChildren(translateKey(label));
  const rows = rowsOf(asset.properties ?? {}).filter(isRow);
  showRows("asset-type-section", "asset-type-rows", rows);
  if (rows.length > 0) return;
  const canBeAnalysed = asset.files?.some((file) => file.downloaded);
  const hint = translate(canBeAnalysed ? "detail.noAnalysisDataHint" : "detail.noAnalysisData");
  byId("asset-type-rows")?.replaceChildren(el("dd", { className: "hint whole" }, hint));
  section.hidden = false;
}

type TypeSection = { label: TextKey; rowsOf(properties: Properties): (Row | false)[] };

const TYPE_SECTIONS: Record<string, TypeSection> = {
  image: {
    label: "detail.section.image",
    rowsOf: ({ width, height, format, colorSpace, hasAlpha }) => [
      known("detail.row.dimensions", width && height, () => `${width} × ${height} px`),
      known("detail.row.format", format),
      known("detail.row.colorSpace", colorSpace),
      hasAlpha !== undefined && row(translate("detail.row.hasAlpha"), translate(hasAlpha ? "detail.yes" : "detail.no")),
    ],
  },
  video: {
    label: "detail.section.video",
    rowsOf: ({ duration, width, height, fps, codec, bitrate }) => [
      known("detail.row.duration", duration, durationText),
      known("detail.row.resolution", width && height, () => `${width} × ${height}`),
      known("detail.row.fps", fps, (value) => `${value} fps`),
      known("detail.row.codec", codec),
      known("detail.row.bitrate", bitrate, bitrateText),
    ],
  },
  audio: {
    label: "detail.section.audio",
    rowsOf: ({ duration, sampleRate, channels, bitrate }) => [
      known("detail.row.duration", duration, durationText),
      known("detail.row.sampleRate", sampleRate, (rate) => `${(Number(rate) / 1000).toFixed(1)} kHz`),
      known("detail.row.channels", channels, channelsText),
      known("detail.row.bitrate", bitrate, bitrateText),
    ],
  },
  document: {
    label: "detail.section.document",
    rowsOf: ({ pages, words, title, author }) => [
      known("detail.row.pages", pages, (count) => translate("detail.unitPages", Number(count))),
      known("detail.row.wordCount", words, (count) => translate("detail.unitWords", Number(count))),
      known("detail.row.title", title),
      known("detail.row.author", author),
    ],
  },
  spreadsheet: {
    label: "detail.section.spreadsheet",
    rowsOf: ({ sheets, rows, cols }) => [
      known("detail.row.sheets", sheets, (count) => translate("detail.unitCount", Number(count))),
      known("detail.row.rows", rows, grouped),
      known("detail.row.cols", cols),
    ],
  },
  archive: {
    label: "detail.section.archive",
    rowsOf: ({ fileCount, uncompressedSize, format }) => [
      known("detail.row.fileCount", fileCount),
      known("detail.row.uncompressedSize", uncompressedSize, (size) => formatBytes(Number(size))),
      known("detail.row.format", format),
    ],
  },
  font: {
    label: "detail.section.font",
    rowsOf: ({ fontFamily, fontStyle, fontWeight, format }) => [
      known("detail.row.fontFamily", fontFamily),
      known("detail.row.fontStyle", fontStyle),
      known("detail.row.fontWeight", fontWeight),
      known("detail.row.format", format),
    ],
  },
  ai_asset: {
    label: "detail.section.aiAsset",
    rowsOf: ({ modelType, baseModel, triggerWords, paramCount, format }) => [
      known("detail.row.modelType", modelType),
      known("detail.row.baseModel", baseModel),
      known("detail.row.triggerWords", triggerWords, (words) =>
        Array.isArray(words) ? words.join(", ") : String(words),
      ),
      known("detail.row.paramCount", paramCount),
      known("detail.row.format", format),
    ],
  },
  data: {
    label: "detail.section.data",
    rowsOf: ({ format, recordCount, fieldCount }) => [
      known("detail.row.format", format),
      known("detail.row.recordCount", recordCount, grouped),
      known("detail.row.fieldCount", fieldCount),
    ],
  },
};

const row = (label: string, value: string): Row => [label, value];
const isRow = (value: Row | false | "" | null | undefined): value is Row => Boolean(value);

/** No row for what the analysis didn't find. */
function known(label: TextKey, value: unknown, format: (value: unknown) => string = String): Row | false {
  const isEmpty = !value || (Array.isArray(value) && value.length === 0);
  return isEmpty ? false : row(translateKey(label), format(value));
}

function stateText(states: Record<string, TextKey>, state: string): string {
  const key = Object.hasOwn(states, state) ? states[state] : undefined;
  return key ? translateKey(key) : state;
}

function durationText(value: unknown): string {
  const seconds = Math.round(Number(value));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

function channelsText(channels: unknown): string {
  if (channels === 1) return translate("detail.mono");
  return channels === 2 ? translate("detail.stereo") : String(channels);
}

const bitrateText = (bitrate: unknown) => `${Math.round(Number(bitrate) / 1000)} kbps`;
const grouped = (count: unknown) => Number(count).toLocaleString(currentLocale());

function showRows(sectionId: string, listId: string, rows: readonly Row[]): void {
  byId(listId)?.replaceChildren(...rows.flatMap(([label, value]) => [el("dt", {}, label), el("dd", {}, value)]));
  const section = byId(sectionId);
  if (section) section.hidden = rows.length === 0;
}
