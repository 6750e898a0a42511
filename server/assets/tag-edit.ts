import { mirroredTags } from "../db/mirror-rows.ts";

/**
 * The tags of an asset after somebody has made one list of another. What was added or removed meanwhile, by an outside
 * assistant for instance, stays so.
 */
export function tagsAfterEdit(current: readonly string[], former: readonly string[], edited: readonly string[]) {
  const [formerTags, editedTags] = [new Set(former), new Set(edited)];
  const isRemoved = tagFinder(former.filter((tag) => !editedTags.has(tag)));
  const added = edited.filter((tag) => !formerTags.has(tag));
  // Of two that differ in letter case only, the other one stays.
  const kept = current.filter((tag) => editedTags.has(tag) || !isRemoved(tag));
  const isKept = tagFinder(kept);
  return [...kept, ...added.filter((tag) => !isKept(tag))];
}

/** Tells which tags are among these. Letter case makes no other tag, and a blank one is none. */
function tagFinder(tags: readonly string[]): (tag: string) => boolean {
  const known = new Set(mirroredTags(tags));
  return (tag) => mirroredTags([tag]).every((one) => known.has(one));
}
