/** Results of parsing a file, kept until the file's modification time changes or newer results push them out. */
interface ParseCache<Body> {
  get(key: string, modifiedMs: number): Body | undefined;
  set(key: string, modifiedMs: number, body: Body): void;
}

export function createParseCache<Body>(maxEntries = 12): ParseCache<Body> {
  // A map keeps the order of insertion: the entry used last stands at the end.
  const entries = new Map<string, { modifiedMs: number; body: Body }>();
  return { get, set };

  function get(key: string, modifiedMs: number) {
    const entry = entries.get(key);
    if (entry?.modifiedMs !== modifiedMs) return undefined;
    entries.delete(key);
    entries.set(key, entry);
    return entry.body;
  }

  function set(key: string, modifiedMs: number, body: Body) {
    entries.delete(key);
    entries.set(key, { modifiedMs, body });
    const [leastRecentlyUsed] = entries.keys();
    if (entries.size > maxEntries && leastRecentlyUsed !== undefined) entries.delete(leastRecentlyUsed);
  }
}
