/**
 * An address as seen from a page: whole when it can be, as written when not, and empty when it leads nowhere or is no
 * text.
 */
export function absolutizeUrl(address: unknown, base = ""): string {
  const written = typeof address === "string" ? address.trim() : "";
  const whole = written && (parseAddress(written, base)?.href ?? written);
  return LEADS_NOWHERE.test(whole) ? "" : whole;
}

/** No server takes longer ones. A page's own would be repeated in the address of each of its pictures. */
const LONGEST_ADDRESS = 8192;

export function parseAddress(address: string, base = ""): URL | undefined {
  if (address.length + base.length > LONGEST_ADDRESS) return undefined;
  try {
    return new URL(address, base || undefined);
  } catch {
    return undefined;
  }
}

/** Holds data or code of its own, or names something that only its page can reach. */
export const LEADS_NOWHERE = /^(?:data|blob|javascript):/i;

/** More copies of one picture than any page offers. */
const MOST_COPIES = 200;

/** All copies of a picture that an image offers for different screens. */
export function parseSrcset(srcset: string, base = ""): string[] {
  return srcset
    .split(",", MOST_COPIES)
    .map((candidate) => absolutizeUrl(candidate.trim().split(/\s/, 1)[0] ?? "", base))
    .filter((address) => address !== "");
}
