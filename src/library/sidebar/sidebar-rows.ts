import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { grouped } from "../../texts/wording.ts";

interface SidebarRow {
  /** Names the scope that the row stands for. */
  key: string;
  name: string;
  count: number;
  /** Instead of the name. */
  title?: string;
  /** A row of a tree says how deep it stands and whether something lies below it. */
  tree?: { depth: number; hasChildren: boolean; isFolded: boolean };
  isPinned?: boolean;
}

const shownStamps = new WeakMap<HTMLElement, string>();

/**
 * Fills a list. What is the same as before stays untouched: a refresh must not take a row from under the focus or
 * from under something that is being dragged over it.
 */
export function showRows<Row>(list: HTMLElement, rows: readonly Row[], draw: (row: Row) => HTMLElement): void {
  const stamp = `${document.documentElement.lang} ${JSON.stringify(rows)}`;
  if (shownStamps.get(list) === stamp) return;
  shownStamps.set(list, stamp);
  const focusedKey = list.contains(document.activeElement) ? keyOf(document.activeElement) : undefined;
  const elements = rows.map(draw);
  list.replaceChildren(...elements);
  if (focusedKey) elements.find((element) => keyOf(element) === focusedKey)?.focus({ preventScroll: true });
}

export function createRow(row: SidebarRow, mark: HTMLElement): HTMLElement {
  const { tree } = row;
  const element = el(
    "button",
    { type: "button", className: "sb-item", title: row.title ?? row.name, "data-key": row.key },
    tree && twist(tree),
    mark,
    el("span", { className: "cut", dir: "auto" }, row.name),
    row.isPinned && pin(),
    el("span", { className: "count num" }, grouped(row.count)),
  );
  if (tree?.depth) element.style.setProperty("--depth", String(tree.depth));
  if (tree?.hasChildren) element.setAttribute("aria-expanded", String(!tree.isFolded));
  return element;
}

function twist({ hasChildren, isFolded }: NonNullable<SidebarRow["tree"]>): HTMLElement {
  const element = el("span", { className: "twist" }, hasChildren && icon("chevron-down", 12));
  element.classList.toggle("folded", isFolded);
  return element;
}

function pin(): HTMLElement {
  const element = icon("pin", 12);
  element.classList.add("pin");
  element.title = translate("sidebar.pinnedTitle");
  return element;
}

function keyOf(element: Element | null): string | undefined {
  return (element as HTMLElement | null)?.dataset.key;
}
