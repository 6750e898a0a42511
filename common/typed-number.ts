/** What counts of a typed or pasted text: "1234,50" of "€ 1 234,50 / kg". */
export function findNumber(text: string): string {
  const plain = text.normalize("NFKC").replaceAll("。", "."); // Chinese keyboards also have "１", "，" and "。"
  const number = plain.match(/[-−]?[.,]?\d(?:.*\d)?/s)?.[0] ?? plain;
  return number.replace(/(?<=\d)[ '’](?=\d{3}(?!\d))/g, "");
}

/**
 * Reads a number as people write it, complete or not: "1234.50" for "1.234,50". Null is for what can't be one.
 *
 * The last point or comma is the decimal one, and others before it part thousands. It parts thousands, too, when it is the
 * same as those, or when it stands alone before three digits and is what the user's language parts thousands by.
 */
export function readTypedNumber(text: string, thousandsSign?: string): string | null {
  const [, minus, whole, sign = "", rest = "", exponent = ""] =
    text.match(/^(-?)([\d.,]*?)(?:([.,])(\d*))?(e[-+]?\d*)?$/i) ?? [];
  if (whole === undefined) return null;
  const partedBy = whole.match(/^[1-9]\d{0,2}([.,])\d{3}(?:\1\d{3})*$/)?.[1];
  if (!partedBy && /[.,]/.test(whole)) return null;
  if (partedBy === sign) return rest.length > 3 ? null : minus + digitsOf(whole) + rest + exponent;
  const isWhole = !partedBy && sign === thousandsSign && /^[1-9]\d{0,2}$/.test(whole) && rest.length === 3;
  return minus + digitsOf(whole) + (isWhole ? "" : sign && ".") + rest + exponent;
}

const digitsOf = (parted: string) => parted.replace(/[.,]/g, "");
