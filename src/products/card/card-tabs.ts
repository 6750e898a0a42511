import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { createTabs } from "../../shell/tabs.ts";

const PRODUCT_TABS = ["overview", "assets", "data", "channels", "files"] as const;
type ProductTab = (typeof PRODUCT_TABS)[number];

/** How the user left a product. */
interface TabState {
  activeTab: ProductTab;
  scrollTops: Partial<Record<ProductTab, number>>;
}

const MAX_REMEMBERED = 100;
/** By the product's id; the one that was used last stands at the end. */
const remembered = new Map<string, TabState>();

/** The tabs of a product's card. A product that is opened again shows what it showed before. */
export function createCardTabs(
  productId: string,
  contents: Readonly<Record<ProductTab, readonly HTMLElement[]>>,
  onSelect: (tab: ProductTab) => void,
) {
  const state = recall(productId);
  const tabs = createTabs(PRODUCT_TABS, { prefix: "_qv-", onSelect: noteSelected });
  const buttons = forEachTab((tab) =>
    el(
      "button",
      { type: "button", role: "tab", id: `_qv-tab-${tab}`, "aria-controls": `_qv-pane-${tab}` },
      translate(`productPreview.tab.${tab}`),
    ),
  );
  const panes = forEachTab((tab) => {
    const attributes = { id: `_qv-pane-${tab}`, role: "tabpanel", "aria-labelledby": `_qv-tab-${tab}` };
    const pane = el("div", { ...attributes, className: "info-pane product-pane scroll" }, ...contents[tab]);
    // Not when the card goes: what is hidden by then has forgotten how far it was scrolled.
    pane.addEventListener("scroll", () => (state.scrollTops[tab] = pane.scrollTop), { passive: true });
    return pane;
  });
  const label = translate("productPreview.tabsLabel");
  const bar = el("div", { className: "info-tabs", role: "tablist", "aria-label": label }, ...Object.values(buttons));
  return { parts: [bar, ...Object.values(panes)], buttons, panes, select: tabs.select, open };

  /** Called once the card is in the page. */
  function open(): void {
    tabs.bind();
    tabs.select(state.activeTab);
  }

  function noteSelected(tab: ProductTab): void {
    state.activeTab = tab;
    onSelect(tab);
    panes[tab].scrollTop = state.scrollTops[tab] ?? 0;
  }
}

function forEachTab(make: (tab: ProductTab) => HTMLElement): Record<ProductTab, HTMLElement> {
  return Object.fromEntries(PRODUCT_TABS.map((tab) => [tab, make(tab)])) as Record<ProductTab, HTMLElement>;
}

function recall(productId: string): TabState {
  const state = remembered.get(productId) ?? { activeTab: "overview", scrollTops: {} };
  remembered.delete(productId);
  remembered.set(productId, state);
  if (remembered.size > MAX_REMEMBERED) remembered.delete(remembered.keys().next().value!);
  return state;
}
