import { cleanText, textOf } from "../text/markup.ts";

/** A count or a weight, as shops write them into their data. */
export function numberOf(value: unknown): number | undefined {
  const written = textOf(value).replaceAll(",", "").trim();
  const number = written ? Number(written) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}

/** Tags come as a list, or as one text with commas. */
export function tagsOf(value: unknown): string[] {
  const tags = typeof value === "string" ? value.split(",") : Array.isArray(value) ? value : [];
  return tags.map(cleanText).filter((tag) => tag !== "");
}

/** What "available" says: only a plain yes or no says anything. */
export function stockStatusOf(available: unknown): string {
  if (available === true) return "in_stock";
  return available === false ? "out_of_stock" : "";
}
