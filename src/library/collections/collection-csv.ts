import type { Asset, Collection } from "../../shell/assets/library-records.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { readAllModels } from "../listing/read-models.ts";

const COLUMNS: Readonly<Record<string, (asset: Asset) => string | number>> = {
  name: ({ name }) => name,
  tags: ({ tags }) => (tags ?? []).join(";"),
  source: ({ source }) => source ?? "",
  rating: ({ rating }) => rating ?? "",
  printCount: ({ printCount }) => printCount ?? 0,
  addedAt: ({ addedAt }) => addedAt ?? "",
};

/** Spreadsheet programs take a text for UTF-8 only when it begins with this. */
const BYTE_ORDER_MARK = "\uFEFF";

/** Saves a table of what a project or smart view holds. */
export async function exportCollectionCsv({ id, name }: Collection): Promise<void> {
  const assets = await readAllModels({ collection: id });
  if (assets.length === 0) {
    showToast(translate("sidebar.exportEmptyToast"));
    return;
  }
  const table = new Blob([BYTE_ORDER_MARK + toCsv(assets)], { type: "text/csv;charset=utf-8;" });
  const href = URL.createObjectURL(table);
  el("a", { href, download: `${name}.csv` }).click();
  URL.revokeObjectURL(href);
  showToast(translate("sidebar.exportedToast"));
}

export function toCsv(assets: readonly Asset[]): string {
  const rows = [
    Object.keys(COLUMNS),
    ...assets.map((asset) => Object.values(COLUMNS).map((cellOf) => String(cellOf(asset)))),
  ];
  return rows.map((row) => row.map((cell) => `"${cell.replaceAll('"', '""')}"`).join(",")).join("\n");
}
