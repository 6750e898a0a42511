import { mirroredTags } from "../db/mirror-rows.ts";

/**
 * The tags of an asset after somebody has made one list of another. What was added or removed meanwhile, by an outside
 * assistant for instance, stays so.
 */
export function tagsAfterEdit(current: readonly string[], former: readonly string[], edited: readonly string[]) {
  const removed = former.filter((tag) => !edited.includes(tag));
  const added = edited.filter((tag) => !former.includes(tag));
  // Of two that differ in letter case only, the other one stays.
  const kept = current.filter((tag) => edited.includes(tag) || !holds(removed, tag));
  return [...kept, ...added.filter((tag) => !holds(kept, tag))];
}

/** Letter case makes no other tag. */
function holds(tags: readonly string[], tag: string): boolean {
  return mirroredTags([...tags, tag]).length === mirroredTags(tags).length;
}
