import { canonicalAssetName } from "../import-dedup-policy.ts";

/** The number that browsers and file managers put behind the name of a further copy: "Dragon (2)". */
const COPY_NUMBER = /\s*\(\d+\)\s*$/;
/** "Owl Statue - 1234567" */
const TITLE_AND_NUMBER = /^(.*[^\s–—-])[\s–—-]*\s(\d{5,8})$/s;

export interface UnitName {
  cleanName: string;
  /** The number by which a model platform knows the asset; its downloads carry it at the end of their names. */
  platformId: string | null;
}

/** What an asset is called after its folder or its file. */
export function parseFilenameMetadata(rawName: string): UnitName {
  const name = nameWithNumber(rawName);
  const [, title, platformId] = TITLE_AND_NUMBER.exec(name) ?? [];
  return title && platformId ? { cleanName: title, platformId } : { cleanName: name, platformId: null };
}

/** The same for things that are imported together. "Order 10452" and "Order 10453" differ in their number alone and keep it. */
export function nameUnits(rawNames: readonly string[]): UnitName[] {
  const names = rawNames.map(parseFilenameMetadata);
  const numbers = new Map<string, Set<string | null>>();
  for (const { cleanName, platformId } of names) {
    const key = canonicalAssetName(cleanName);
    numbers.set(key, (numbers.get(key) ?? new Set()).add(platformId));
  }
  return names.map((name, index) => {
    const isAmbiguous = name.platformId !== null && numbers.get(canonicalAssetName(name.cleanName))!.size > 1;
    return isAmbiguous ? { ...name, cleanName: nameWithNumber(rawNames[index]!) } : name;
  });
}

/** All names that an asset of this origin may have got. */
export function possibleNames(rawName: string): string[] {
  return [parseFilenameMetadata(rawName).cleanName, nameWithNumber(rawName)];
}

function nameWithNumber(rawName: string): string {
  const name = rawName.replace(COPY_NUMBER, "").replace(/_+/g, " ").trim();
  return name || rawName; // "(2)" is all the name that some files have
}
