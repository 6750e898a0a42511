import { byId } from "./element.ts";

/**
 * A row of tabs and their panes: `tab-info` shows `pane-info`. Where the page has several rows, a prefix tells their
 * elements apart.
 */
export function createTabs<Tab extends string>(
  tabs: readonly Tab[],
  { prefix = "", onSelect = () => {} }: { prefix?: string; onSelect?: (tab: Tab) => void } = {},
) {
  const buttonOf = (tab: Tab) => byId(`${prefix}tab-${tab}`);
  return { bind, select };

  function bind(): void {
    for (const tab of tabs) {
      buttonOf(tab)?.addEventListener("click", () => select(tab));
      buttonOf(tab)?.addEventListener("keydown", (event) => {
        const shown = tabs.filter((other) => buttonOf(other)?.hidden === false);
        const current = shown.indexOf(tab);
        const place = { ArrowRight: (current + 1) % shown.length, ArrowLeft: current - 1, Home: 0, End: -1 }[event.key];
        if (place === undefined) return;
        event.preventDefault();
        const next = shown.at(place)!; // before the first one comes the last
        select(next);
        buttonOf(next)?.focus();
      });
    }
  }

  function select(selected: Tab): void {
    for (const tab of tabs) {
      const isSelected = tab === selected;
      const button = buttonOf(tab);
      button?.classList.toggle("active", isSelected);
      button?.setAttribute("aria-selected", String(isSelected));
      if (button) button.tabIndex = isSelected ? 0 : -1; // the arrow keys lead to the others
      byId(`${prefix}pane-${tab}`)?.classList.toggle("active", isSelected);
    }
    onSelect(selected);
  }
}
