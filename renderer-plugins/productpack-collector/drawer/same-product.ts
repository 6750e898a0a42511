/** Whether two addresses show the same product: by its id, where both name one, else by where they lead. */
export function sameProductUrl(left = "", right = ""): boolean {
  if (!URL.canParse(left) || !URL.canParse(right)) return false;
  const [one, other] = [new URL(left), new URL(right)];
  const [id, otherId] = [one.searchParams.get("id"), other.searchParams.get("id")];
  if (id && otherId) return id === otherId && one.hostname === other.hostname;
  return one.origin === other.origin && one.pathname === other.pathname;
}
