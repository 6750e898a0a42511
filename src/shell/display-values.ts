/** The message of an error; anything else that was thrown, as text. */
export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

const ESCAPES: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

/** Makes a text safe to stand in markup, in an attribute too. */
export function escapeMarkup(value: unknown): string {
  return String(value ?? "").replace(/[&<>"']/g, (character) => ESCAPES[character]!);
}

const KB = 1024;
const MB = KB * 1024;

export function formatBytes(sizeBytes: number | null | undefined): string {
  if (!sizeBytes) return "";
  if (sizeBytes < KB) return `${sizeBytes} B`;
  return sizeBytes < MB ? `${(sizeBytes / KB).toFixed(1)} KB` : `${(sizeBytes / MB).toFixed(2)} MB`;
}

const UNITS = ["B", "KB", "MB", "GB", "TB"] as const;

/** A size of any magnitude in few characters: 0 B, 1.5 KB, 213 GB. */
export function formatSize(sizeBytes: number): string {
  let value = Number.isFinite(sizeBytes) && sizeBytes > 0 ? sizeBytes : 0;
  let unit = 0;
  while (value >= KB && unit < UNITS.length - 1) {
    value /= KB;
    unit += 1;
  }
  return `${unit === 0 ? value : value.toFixed(value >= 10 ? 0 : 1)} ${UNITS[unit]}`;
}

/** The members of a list that hold something; none for anything that is no list. */
export function compactList<Member>(list: readonly Member[] | null | undefined): NonNullable<Member>[] {
  return Array.isArray(list) ? list.filter(Boolean) : [];
}

const SOURCE_DOTS: Readonly<Record<string, string>> = { makerworld: "src-makerworld", web: "src-web" };

/** The class of the dot that says where an asset came from. */
export function sourceDotClass(source: string | null | undefined): string {
  return (source && Object.hasOwn(SOURCE_DOTS, source) && SOURCE_DOTS[source]) || "src-local";
}
