import { byId, el, setHidden } from "../../shell/element.ts";

export type InfoRow = [label: string, value: string];

export const row = (label: string, value: string): InfoRow => [label, value];

/** Leaves out what there is nothing to say of. */
export function onlyRows(rows: readonly (InfoRow | false | "" | null | undefined)[]): InfoRow[] {
  return rows.filter((candidate) => Boolean(candidate)) as InfoRow[];
}

/** Fills a list of the information tab; without rows its section is hidden. */
export function showRows(sectionId: string, listId: string, rows: readonly InfoRow[]): void {
  byId(listId)?.replaceChildren(...rows.flatMap(([label, value]) => [el("dt", {}, label), el("dd", {}, value)]));
  setHidden(sectionId, rows.length === 0);
}
