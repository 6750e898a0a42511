const SEARCH_ADDRESS = "https://www.google.com/search";

/**
 * Where a text in the address field leads: words to a web search, anything else to that address. Null for an address
 * that isn't one of the web, or that carries a login.
 */
export function typedAddress(text: string): string | null {
  const address = withScheme(text.trim());
  if (!URL.canParse(address)) return null;
  const { protocol, username, password, href } = new URL(address);
  return /^https?:$/.test(protocol) && !username && !password ? href : null;
}

function withScheme(text: string): string {
  if (/^[a-z][a-z\d+.-]*:/i.test(text)) return text;
  const isSearch = /\s/.test(text) || !text.includes(".");
  return isSearch ? `${SEARCH_ADDRESS}?q=${encodeURIComponent(text)}` : `https://${text}`;
}
