/** What tells a changed file from the one that was parsed: its modification time, or whatever else the caller takes. */
type FileState = number | string;

/** Results of parsing a file, kept until the file's state changes or newer results push them out. */
interface ParseCache<Body> {
  get(key: string, state: FileState): Body | undefined;
  set(key: string, state: FileState, body: Body): void;
}

export function createParseCache<Body>(maxEntries = 12): ParseCache<Body> {
  // A map keeps the order of insertion: the entry used last stands at the end.
  const entries = new Map<string, { state: FileState; body: Body }>();
  return { get, set };

  function get(key: string, state: FileState) {
    const entry = entries.get(key);
    if (entry?.state !== state) return undefined;
    entries.delete(key);
    entries.set(key, entry);
    return entry.body;
  }

  function set(key: string, state: FileState, body: Body) {
    entries.delete(key);
    entries.set(key, { state, body });
    const [leastRecentlyUsed] = entries.keys();
    if (entries.size > maxEntries && leastRecentlyUsed !== undefined) entries.delete(leastRecentlyUsed);
  }
}
