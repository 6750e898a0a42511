import type { Database } from "better-sqlite3";

/**
 * The first collection by name whose name contains one of the texts or is part of one, whatever the letter case. With
 * `partsOnly` it must be part of one: a bare name would find whatever collection contains it.
 */
export function findRelatedCollection(
  db: Database,
  texts: readonly string[],
  { partsOnly = false } = {},
): string | null {
  const terms = texts.map((text) => text.toLowerCase());
  const collections = db
    .prepare<[], { id: string; name: string }>("SELECT id, name FROM collections WHERE name <> '' ORDER BY name")
    .all();
  const related = collections.find(({ name }) => {
    const known = name.toLowerCase();
    return terms.some((term) => term.includes(known) || (!partsOnly && known.includes(term)));
  });
  return related?.id ?? null;
}
