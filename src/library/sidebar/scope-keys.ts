import { type LibraryScope, SCOPE_TYPES } from "../../shell/assets/library-filter-state.ts";
import type { Collection } from "../../shell/assets/library-records.ts";
import { isProject } from "./project-tree.ts";

/** The key of the row that stands for a scope. */
export function keyOfScope({ type, id }: LibraryScope): string {
  if (type === "tag" || type === "color") return `${type}:${id}`;
  return type === "project" || type === "smart" ? (id ?? "") : type;
}

export function scopeOfKey(key: string, collections: readonly Collection[]): LibraryScope | null {
  const fixed = SCOPE_TYPES.find((type) => type === key);
  if (fixed) return { type: fixed, id: null };
  if (key.startsWith("tag:")) return { type: "tag", id: key.slice("tag:".length) };
  if (key.startsWith("color:")) return { type: "color", id: key.slice("color:".length) };
  const collection = collections.find(({ id }) => id === key);
  return collection ? { type: isProject(collection) ? "project" : "smart", id: collection.id } : null;
}
