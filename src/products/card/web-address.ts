const MAX_PATH_LENGTH = 20;
const MAX_TEXT_LENGTH = 42;

/** The address that a text names on the web; null for anything else, which mustn't be opened. */
export function webAddressOf(text: string): URL | null {
  const url = URL.canParse(text) ? new URL(text) : null;
  return url && /^https?:$/.test(url.protocol) ? url : null;
}

/** Host and beginning of the path, by which people know an address. */
export function shortLinkText(text: string): string {
  const url = webAddressOf(text);
  return url ? url.hostname + shorten(url.pathname, MAX_PATH_LENGTH) : shorten(text, MAX_TEXT_LENGTH);
}

function shorten(text: string, maxLength: number): string {
  return text.length > maxLength ? `${text.slice(0, maxLength - 2)}…` : text;
}
