import { durationText } from "../../library/asset-facts.ts";
import { currentLocale } from "../../shell/date-texts.ts";
import { formatBytes } from "../../shell/display-values.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { type InfoRow, onlyRows, row } from "./info-rows.ts";

type Properties = Record<string, unknown>;
type Description = { label: TextKey; rowsOf(properties: Properties): (InfoRow | false)[] };

/** What the analysis has found out about an asset of a type, in words. */
export function describeProperties(type: string, properties: Properties): { label: string; rows: InfoRow[] } {
  const { label, rowsOf } = DESCRIPTIONS[type] ?? { label: "detail.section.default", rowsOf: () => [] };
  return { label: translateKey(label), rows: onlyRows(rowsOf(properties)) };
}

const DESCRIPTIONS: Record<string, Description> = {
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
    rowsOf: ({ duration, width, height, fps, videoCodec, bitrate }) => [
      known("detail.row.duration", duration, durationText),
      known("detail.row.resolution", width && height, () => `${width} × ${height}`),
      known("detail.row.fps", fps, (value) => `${value} fps`),
      known("detail.row.codec", videoCodec),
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

/** No row for what the analysis didn't find. */
function known(label: TextKey, value: unknown, format: (value: unknown) => string = String): InfoRow | false {
  const isEmpty = !value || (Array.isArray(value) && value.length === 0);
  return isEmpty ? false : row(translateKey(label), format(value));
}

function channelsText(channels: unknown): string {
  if (channels === 1) return translate("detail.mono");
  return channels === 2 ? translate("detail.stereo") : String(channels);
}

const bitrateText = (bitrate: unknown) => `${Math.round(Number(bitrate) / 1000)} kbps`;
const grouped = (count: unknown) => Number(count).toLocaleString(currentLocale());
