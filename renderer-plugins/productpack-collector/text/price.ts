/**
 * The amount that a price names, whichever way its country writes it: "1.299,00 €", "1 299,00 €", "$1,299.00" and
 * "1'299.00" are all 1299, "12,50" is 12.5. A single point without a comma is always a decimal point.
 */
export function numberFromPrice(value: unknown): number | undefined {
  if (typeof value === "number") return finite(value);
  if (typeof value !== "string") return undefined;
  const written = value.match(SIGNED_AMOUNT)?.[0];
  return written === undefined ? undefined : finite(Number(withDecimalPoint(written)));
}

/** "1 299" and "1'299". */
const GROUPED = String.raw`\d{1,3}(?:[\s'’]\d{3}(?!\d))+`;
/** The end of "1.299,-". Behind "12.50", the same signs belong to the sentence. */
const WITHOUT_CENTS = String.raw`(?<![.,]\d\d?),\s?[-–—]`;
/**
 * A number as prices write it, for use within other patterns. It ends at a digit, since a point or comma behind the last
 * one belongs to the sentence around the price.
 */
export const AMOUNT = String.raw`(?:${GROUPED}|\d)(?:[\d.,]*\d)?(?:${WITHOUT_CENTS})?`;
const SIGNED_AMOUNT = new RegExp(`-?${AMOUNT}`);
const GROUPED_BY_COMMAS = /^-?\d{1,3}(?:,\d{3})+,?$/;
const GROUPED_BY_POINTS = /^-?\d{1,3}(?:\.\d{3}){2,}$/;

function withDecimalPoint(written: string): string {
  const number = written.replace(/(?!^)[^\d.,]/g, "");
  const comma = number.lastIndexOf(",");
  const point = number.lastIndexOf(".");
  if (GROUPED_BY_POINTS.test(number)) return number.replaceAll(".", "");
  const commasGroup = point >= 0 ? comma < point : GROUPED_BY_COMMAS.test(number);
  return commasGroup ? number.replaceAll(",", "") : number.replaceAll(".", "").replaceAll(",", ".");
}

function finite(number: number): number | undefined {
  return Number.isFinite(number) ? number : undefined;
}
