import { translate } from "../shell/i18n.ts";

/** Counts of what the user has chosen, by how it will be imported. */
interface LocalSourceSummary {
  kind: "empty" | "files" | "archives" | "productpack" | "mixed";
  total: number;
  files: number;
  archives: number;
  productpacks: number;
}

const JUNK_NAMES: ReadonlySet<string> = new Set([".ds_store", "thumbs.db", "desktop.ini"]);
const PRODUCT_PACK = /\.productpack$/i;
const ARCHIVE = /\.(zip|7z|rar|tar|gz)$/i;

/** Whether a name belongs to what operating systems leave beside the user's files. */
function isJunkPath(path: string): boolean {
  const parts = path.toLowerCase().split(/[\\/]+/);
  return parts.some((part) => part === "__macosx" || part.startsWith("._") || JUNK_NAMES.has(part));
}

export function withoutJunk(files: readonly File[]): File[] {
  return files.filter(({ name }) => !isJunkPath(name));
}

export function isProductPackFile({ name }: File): boolean {
  return PRODUCT_PACK.test(name) && !isJunkPath(name);
}

export function classifyLocalSources(files: readonly { name: string }[]): LocalSourceSummary {
  const names = files.map(({ name }) => name.trim()).filter((name) => name !== "");
  const productpacks = names.filter((name) => PRODUCT_PACK.test(name)).length;
  const archives = names.filter((name) => ARCHIVE.test(name)).length;
  const counts = { productpacks, archives, files: names.length - productpacks - archives };
  return { kind: kindOf(counts), total: names.length, ...counts };
}

export function describeLocalSources({ kind, files, archives, productpacks }: LocalSourceSummary): string {
  if (kind === "mixed") return translate("importDetection.fileMixed", files, archives, productpacks);
  if (kind === "productpack") return translate("importDetection.productpacks", productpacks);
  if (kind === "archives") return translate("importDetection.archives", archives);
  return translate("importDetection.files", files);
}

function kindOf(counts: Pick<LocalSourceSummary, "files" | "archives" | "productpacks">): LocalSourceSummary["kind"] {
  const found = Object.values(counts).filter((count) => count > 0).length;
  if (found !== 1) return found === 0 ? "empty" : "mixed";
  if (counts.productpacks > 0) return "productpack";
  return counts.archives > 0 ? "archives" : "files";
}
