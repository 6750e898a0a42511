import { mirroredTags } from "../db/mirror-rows.ts";

/**
 * The tags of an asset after somebody has made one list of another. What was added or removed meanwhile, by an outside
 * assistant for instance, stays so.
 */
export function tagsAfterEdit(current: readonly string[], former: readonly string[], edited: readonly string[]) {
  const kept = current.filter((tag) => !holds(former, tag) || holds(edited, tag));
  const added = edited.filter((tag) => !holds(former, tag) && !holds(kept, tag));
  return [...kept, ...added];
}

/** Letter case makes no other tag. */
function holds(tags: readonly string[], tag: string): boolean {
  return mirroredTags([...tags, tag]).length === mirroredTags(tags).length;
}
