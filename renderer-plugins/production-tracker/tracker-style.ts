/** The look of everything that this plug-in adds, in the page's own colours and sizes. */
export const TRACKER_STYLE = `
  #pt-zone { display: grid; gap: var(--s-4); }
  #pt-zone:empty { display: none; }
  .pt-chips, .pt-row { display: flex; flex-wrap: wrap; align-items: center; gap: var(--s-3); }
  .pt-row { gap: var(--s-4) var(--s-5); color: var(--text-2); font-size: var(--fs-2); }
  .pt-chip {
    height: var(--h-small); padding: 0 10px; border-radius: var(--r-full);
    background: var(--bg-active); color: var(--text-1); font-size: var(--fs-2); cursor: pointer;
  }
  .pt-chip:hover { box-shadow: inset 0 0 0 1px var(--line-3); }
  .pt-chip.on { background: var(--pt-color); color: #0f1012; font-weight: var(--fw-title); }
  .pt-row label { display: flex; align-items: center; gap: var(--s-3); }
  #pt-price { width: 84px; }
  .pt-profit-pos { color: var(--ok); }
  .pt-profit-neg { color: var(--danger); }
  .pt-card-badge {
    position: absolute; bottom: 6px; left: 6px; z-index: 1; max-width: calc(100% - 12px); padding: 0 8px;
    overflow: hidden; border-radius: var(--r-full); color: #0f1012;
    font-size: var(--fs-1); font-weight: var(--fw-title); line-height: 18px;
    text-overflow: ellipsis; white-space: nowrap; pointer-events: none;
  }
  .marks:has(> .glass) ~ .pt-card-badge { bottom: 34px; }
  .list .pt-card-badge { bottom: 10px; left: 2px; max-width: 68px; padding: 0 5px; }
  /* The card keeps its room: the grid measures its rows, and draws more of them while their end is near. */
  .pt-hidden { visibility: hidden; }
`;
