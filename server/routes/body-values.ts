/** A text of a request's body; numbers are taken as texts, and everything else as missing. */
export function bodyText(body: Record<string, unknown>, name: string): string | undefined {
  const value = body[name];
  return typeof value === "string" || typeof value === "number" ? String(value) : undefined;
}

export function bodyList(body: Record<string, unknown>, name: string): unknown[] | undefined {
  const value = body[name];
  return Array.isArray(value) ? value : undefined;
}
