/** What a percent-encoded text says; null for one that isn't encoded: "50%.stl" is called just that. */
export function percentDecoded(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}
