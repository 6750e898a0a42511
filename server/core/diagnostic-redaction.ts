/** No scheme is longer. Without an end, each letter of "a.a.a…" would be the start of a search through all that follow. */
const ADDRESS = /\b[a-z][a-z0-9+.-]{0,63}:\/\/[^\s<>"']+/gi;
const BEARER = /\bBearer\s+[^\s,;"']+/gi;
/** A header with several cookies, each of which may be a login. */
const COOKIES = /(cookie\s*[:=]\s*)[^\s,;"']+((?:;\s*[^\s=,;"']+=[^\s,;"']*)*)/gi;
const NAMED_SECRET =
  /((?:password|passwd|access[_-]?token|refresh[_-]?token|token|api[_-]?key|authorization|cookie|secret)["']?\s*[:=]\s*)(?:"(?:[^"\\\r\n]|\\.)*"|"[^"\r\n]*"|'[^'\r\n]*'|(?:(?:Basic|Token|PluginSession)\s+)?[^\s,;]+)/gi;
/** In JSON, each backslash is two. */
const WINDOWS_USER = /([a-z]:[\\/]+Users[\\/]+)[^\\/\r\n"']+/gi;
/** A user's drives are mounted under their name, too. */
const HOME_USER = /((?:\/(?:home|Users)|(?<!\w)(?:\/run)?\/media)\/)[^/\r\n"']+/g;

/** A diagnostic text without what could carry a credential or the user's name. Never fails. */
export function redactDiagnosticText(value: unknown): string {
  // The order decides where rules meet: an address loses its query before its parameters are looked at.
  return toText(value)
    .replace(ADDRESS, addressWithoutSecrets)
    .replace(BEARER, "Bearer [redacted]")
    .replace(COOKIES, (header, name, others) => (others ? `${name}[redacted]` : header))
    .replace(NAMED_SECRET, "$1[redacted]")
    .replace(WINDOWS_USER, "$1[user]")
    .replace(HOME_USER, "$1[user]");
}

/** An address without user name, password, query and fragment. */
export function addressWithoutSecrets(address: string): string {
  if (!URL.canParse(address)) return "[redacted-url]";
  const url = new URL(address);
  url.username = "";
  url.password = "";
  url.search = "";
  url.hash = "";
  return url.href;
}

function toText(value: unknown): string {
  try {
    return String(value ?? "");
  } catch {
    return "";
  }
}
