/**
 * Whether a plug-in's manifest lets the program load from an address. For a single one that isn't admitted the program
 * refuses a whole request, so leave those out.
 */
export function isAdmittedAddress(address: string, allowedDomains: readonly string[]): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return protocol === "https:" && allowedDomains.some(admitsHost);

  /** "*.example.com" covers "example.com" itself. */
  function admitsHost(pattern: string): boolean {
    return pattern.startsWith("*.") ? `.${hostname}`.endsWith(pattern.slice(1)) : hostname === pattern;
  }
}
