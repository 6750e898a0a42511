import { byId } from "../../shell/element.ts";

const TABS = ["preview", "files", "info", "production"] as const;
type DetailTab = (typeof TABS)[number];

export function bindDetailTabs(): void {
  const bar = byId("info-tabs");
  bar?.addEventListener("click", ({ target }) => {
    const tab = tabOf((target as Element).closest<HTMLElement>("[data-tab-btn]"));
    if (tab) selectDetailTab(tab);
  });
  bar?.addEventListener("keydown", (event) => {
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    const tab = tabOf(event.target as HTMLElement);
    if (!step || !tab) return;
    event.preventDefault();
    const next = TABS[(TABS.indexOf(tab) + step + TABS.length) % TABS.length]!;
    selectDetailTab(next);
    byId(`tab-${next}`)?.focus();
  });
}

export function selectDetailTab(selected: DetailTab): void {
  for (const tab of TABS) {
    const isSelected = tab === selected;
    const button = byId(`tab-${tab}`);
    button?.classList.toggle("active", isSelected);
    button?.setAttribute("aria-selected", String(isSelected));
    if (button) button.tabIndex = isSelected ? 0 : -1; // the arrow keys lead to the others
    byId(`pane-${tab}`)?.classList.toggle("active", isSelected);
  }
}

function tabOf(button: HTMLElement | null): DetailTab | undefined {
  return TABS.find((tab) => tab === button?.dataset.tabBtn);
}
