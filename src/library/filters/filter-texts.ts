import { assetTypeText } from "../../shell/assets/asset-type-text.ts";
import type { ListFilter } from "../../shell/assets/library-filter-state.ts";
import type { Collection } from "../../shell/assets/library-records.ts";
import { translate, translateKey } from "../../shell/i18n.ts";
import { filterFields } from "./filter-fields.ts";

const VALUE_TEXTS: Partial<Record<ListFilter, (value: string, collections: readonly Collection[]) => string>> = {
  assetTypes: assetTypeText,
  fileFormats: (format) => `.${format.toUpperCase()}`,
  fileStates: (state) => textOr(`libraryCommand.fileState.${state}`, state),
  sources: (source) => textOr(`libraryCommand.source.${source}`, source),
  projects: (id, collections) => collections.find((collection) => collection.id === id)?.name ?? id,
  tags: (tag) => `#${tag}`,
  colors: (key) => textOr(key === "none" ? "libraryCommand.value.noColor" : `colorLabel.${key}`, key),
};

/** What a value of a filter is called. */
export function filterValueText(filter: ListFilter, value: string, collections: readonly Collection[]): string {
  const textOf = VALUE_TEXTS[filter];
  return textOf ? textOf(value, collections) : textOr(`libraryCommand.value.${value.replaceAll("_", "-")}`, value);
}

/** What a filter is called; the one for missing covers has a quick filter in the place of a field. */
export function filterText(filter: ListFilter): string {
  if (filter === "coverStates") return translate("libraryCommand.field.cover");
  const field = filterFields.find(({ stateKey }) => stateKey === filter);
  return field ? translateKey(field.labelKey) : filter;
}

function textOr(key: string, fallback: string): string {
  const text = translateKey(key);
  return text === key ? fallback : text;
}
