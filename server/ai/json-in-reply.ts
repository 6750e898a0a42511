/**
 * What stands between the first opening bracket of a reply and the last closing one, or the whole reply: models like to
 * put other words around their JSON. A pattern for it would search a reply of mere brackets for hours.
 */
export function jsonInReply(reply: string, [opening, closing]: readonly [opening: string, closing: string]): string {
  const start = reply.indexOf(opening);
  const end = reply.lastIndexOf(closing);
  return start >= 0 && end > start ? reply.slice(start, end + 1) : reply;
}
