import { el } from "../../shared/element.ts";
import type { Drawer, MakerWorld } from "../makerworld.ts";
import { setHidden } from "./drawer-elements.ts";
import { createDrawer, markTab } from "./drawer-layout.ts";
import { DRAWER_STYLE } from "./drawer-style.ts";
import { searchView } from "./search-view.ts";

const STYLE_ID = "mwp-style";

/** The drawer at the right edge of the window, and which of its tabs is shown. */
export const drawer: Drawer & ThisType<MakerWorld> = {
  ...searchView,

  _injectCSS() {
    if (!document.getElementById(STYLE_ID)) document.head.append(el("style", { id: STYLE_ID }, DRAWER_STYLE));
  },

  _buildPanel() {
    this._tab = "search"; // also when it was another one before the language changed
    this._panel = createDrawer(this);
    this._updateQBadge(); // designs may be waiting since before the start
    return this._panel;
  },

  _switchTab(tab) {
    if (tab !== this._tab) this._cancelSearchView();
    this._releaseImages("grid");
    this._releaseImages("queue");
    this._tab = tab;
    for (const button of this._q("mwp-tabs")?.querySelectorAll<HTMLElement>("[data-tab]") ?? []) {
      markTab(button, button.dataset.tab === tab);
      setHidden(this, `mwp-tab-${button.dataset.tab}`, button.dataset.tab !== tab);
    }
    if (tab === "queue") this._renderQueue();
    if (tab === "search") this._observeImages("grid");
  },
};
