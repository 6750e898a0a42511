/** The list with one member moved to the place where another one stands; null when either isn't in it. */
export function moveTo(ids: readonly string[], moved: string, target: string): string[] | null {
  const place = ids.indexOf(target);
  if (place < 0 || !ids.includes(moved)) return null;
  return ids.filter((id) => id !== moved).toSpliced(place, 0, moved);
}
