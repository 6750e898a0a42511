/** The list with one member moved to the place where another one stands; null when either isn't in it. */
export function moveTo<Item extends { id: string }>(
  items: readonly Item[],
  movedId: string,
  targetId: string,
): Item[] | null {
  const moved = items.find(({ id }) => id === movedId);
  const place = items.findIndex(({ id }) => id === targetId);
  return moved && place >= 0 ? items.filter((item) => item !== moved).toSpliced(place, 0, moved) : null;
}
