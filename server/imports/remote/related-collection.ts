import type { Database } from "better-sqlite3";

/** The first collection by name whose name contains one of the texts or is part of one, whatever the letter case. */
export function findRelatedCollection(db: Database, texts: readonly string[]): string | null {
  const terms = texts.map((text) => text.toLowerCase());
  const collections = db
    .prepare<[], { id: string; name: string }>("SELECT id, name FROM collections WHERE name <> '' ORDER BY name")
    .all();
  const related = collections.find(({ name }) => {
    const known = name.toLowerCase();
    return terms.some((term) => known.includes(term) || term.includes(known));
  });
  return related?.id ?? null;
}
