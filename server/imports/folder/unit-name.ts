/** The number that browsers and file managers put behind the name of a further copy: "Dragon (2)". */
const COPY_NUMBER = /\s*\(\d+\)\s*$/;

export interface UnitName {
  cleanName: string;
  /** The number by which a model platform knows the asset; its downloads carry it at the end of their names. */
  platformId: string | null;
}

/** What an asset is called after its folder or its file. */
export function parseFilenameMetadata(rawName: string): UnitName {
  const name = withoutCopyNumber(rawName).replace(/_+/g, " ").trim();
  const [, title, platformId] = /^(.*\S)\s+(\d{5,8})$/s.exec(name) ?? [];
  if (title && platformId) return { cleanName: title, platformId };
  return { cleanName: name || rawName, platformId: null }; // "(2)" is all the name that some files have
}

function withoutCopyNumber(name: string): string {
  return name.replace(COPY_NUMBER, "");
}
