import type { PageHandle } from "../toolkit/platform.ts";

/** Keeps paths that a page may use for a while. It knows them by an id only, and no other page can use that. */
export function createPathStore(lifetimeMs: number) {
  const kept = new Map<string, { page: PageHandle; path: string; expiresAt: number }>();
  return { keep, find, take };

  function keep(id: string, page: PageHandle, path: string): void {
    kept.set(id, { page, path, expiresAt: Date.now() + lifetimeMs });
  }

  function find(id: string, page: PageHandle): string | null {
    const found = kept.get(id);
    return found?.page === page && found.expiresAt >= Date.now() ? found.path : null;
  }

  /** Finds it for the last time. */
  function take(id: string, page: PageHandle): string | null {
    const path = find(id, page);
    kept.delete(id);
    return path;
  }
}
