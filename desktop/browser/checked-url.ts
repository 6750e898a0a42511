const LONGEST_URL = 8192;

/** The address in its normal form, when it belongs to the web and carries no login. */
export function checkedURL(text: unknown): string {
  const url = typeof text === "string" && text.length <= LONGEST_URL && URL.canParse(text) ? new URL(text) : null;
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) throw new Error("BROWSER_URL_INVALID");
  return url.href;
}

export function isOpenable(url: string): boolean {
  try {
    return Boolean(checkedURL(url));
  } catch {
    return false;
  }
}
