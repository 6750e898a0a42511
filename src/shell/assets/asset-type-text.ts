import { translate } from "../i18n.ts";
import { assetTypeList } from "./format-registry.ts";

/** What an asset type is called; a type that isn't known here stands for itself. */
export function assetTypeText(type: string): string {
  const known = assetTypeList.find((candidate) => candidate === type);
  return known ? translate(`detail.type.${known}`) : type;
}
