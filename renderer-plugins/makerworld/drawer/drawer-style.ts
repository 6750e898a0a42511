/**
 * What the page's own controls (`btn`, `field`, `segment`, `info-tabs`…) don't have. The colours are the page's, each with
 * one to fall back on.
 */
export const DRAWER_STYLE = `
  #mwp-overlay {
    --mwp-accent: var(--accent, #3ecb8f);
    --mwp-accent-tint: var(--accent-tint, rgba(62, 203, 143, 0.13));
    --mwp-danger: var(--danger, #ff8279);
    --mwp-muted: var(--text-3, #9da2ac);
    --mwp-line: var(--line-1, rgba(255, 255, 255, 0.07));
    z-index: 800; align-items: stretch; justify-content: flex-end; background: rgba(0, 0, 0, 0.5);
  }
  #mwp-drawer {
    display: flex; flex-direction: column; width: 680px; max-width: 95%; height: 100%; outline: 0;
    background: var(--bg-overlay, #212327); box-shadow: var(--shadow-3);
  }
  #mwp-drawer > * { flex: none; }

  #mwp-head, #mwp-auth-bar, #mwp-download-recovery, #mwp-login-wrap, .mwp-bar { padding: 0 var(--s-6); }
  #mwp-head { display: flex; align-items: center; justify-content: space-between; height: var(--h-bar); }
  #mwp-head h2 { font-size: var(--fs-4); font-weight: var(--fw-title); }
  #mwp-close { margin-right: -6px; }

  #mwp-auth-bar { display: flex; flex-wrap: wrap; align-items: center; gap: var(--s-4) var(--s-6); padding-bottom: var(--s-5); }
  .mwp-account { display: flex; align-items: center; gap: var(--s-4); }
  .mwp-account-name { max-width: 140px; color: var(--mwp-muted); }
  .mwp-dot { width: 8px; height: 8px; border-radius: 50%; background: var(--mwp-muted); }
  .mwp-dot.on { background: var(--mwp-accent); box-shadow: 0 0 6px var(--mwp-accent); }
  .mwp-account .logout { color: var(--mwp-danger); }
  #mwp-proxy-btn { margin-left: auto; margin-right: calc(-1 * var(--s-4)); }

  #mwp-download-recovery, #mwp-login-wrap {
    display: flex; flex-direction: column; gap: var(--s-4); max-height: 60vh; padding-top: var(--s-5);
    padding-bottom: var(--s-5); overflow: hidden auto; border-top: 1px solid var(--mwp-line);
  }
  #mwp-download-recovery { background: var(--warn-tint, rgba(230, 182, 86, 0.13)); }
  .mwp-step { display: flex; flex-direction: column; gap: var(--s-4); }
  .mwp-row { display: flex; align-items: center; gap: var(--s-4); }
  .mwp-row > .field { flex: 1; }
  .mwp-status:empty { display: none; }
  .mwp-actions { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: var(--s-4); }
  #mwp-code { height: 44px; font-size: var(--fs-5); letter-spacing: 0.5em; text-indent: 0.5em; text-align: center; font-variant-numeric: tabular-nums; }

  .mwp-q-badge { margin-left: 5px; }
  #mwp-tabs .active { color: var(--mwp-accent); }
  #mwp-tabs .active::after { background: var(--mwp-accent); }
  #mwp-login-wrap .segment .active { background: var(--bg-overlay, #212327); color: var(--mwp-accent); }
  .mwp-tab { display: flex; flex-direction: column; flex: 1 !important; min-height: 0; padding-top: var(--s-5); }
  .mwp-bar { display: flex; align-items: center; gap: var(--s-4); padding-bottom: var(--s-4); }
  .mwp-bar > .select { flex: none; }

  #mwp-hot-bar { gap: var(--s-2); color: var(--mwp-muted); font-size: var(--fs-2); }
  #mwp-hot-bar .active { color: var(--mwp-accent); box-shadow: inset 0 0 0 1px var(--mwp-accent); }
  #mwp-results-header { flex-wrap: wrap; border-top: 1px solid var(--mwp-line); padding-top: var(--s-4); }
  #mwp-results-title { flex: 1; }
  #mwp-batch-dl { gap: 0; }
  #mwp-pag-top { width: 100%; } /* on a line of its own, so that nothing moves when something is ticked */
  .mwp-pages { display: flex; align-items: center; justify-content: center; gap: 2px; color: var(--mwp-muted); }
  .mwp-pages .cur { background: var(--mwp-accent-tint); color: var(--mwp-accent); }
  #mwp-pag { padding: var(--s-4) var(--s-6); border-top: 1px solid var(--mwp-line); }
  #mwp-drawer :is(.btn-primary, #mwp-search-btn, #mwp-batch-dl, .mwp-pages .btn):disabled { opacity: 0.7; cursor: not-allowed; }

  #mwp-body { flex: 1; min-height: 0; padding: 1px var(--s-6) var(--s-6); }
  #mwp-grid { display: grid; grid-template-columns: repeat(auto-fill, minmax(145px, 1fr)); gap: 10px; }
  .mwp-grid-line { grid-column: 1 / -1; padding: var(--s-9) 0; color: var(--mwp-muted); text-align: center; overflow-wrap: anywhere; }
  .mwp-card {
    position: relative; display: flex; flex-direction: column; gap: var(--s-2); min-width: 0; padding: 6px;
    border-radius: var(--r-3); box-shadow: inset 0 0 0 1px var(--mwp-line);
  }
  .mwp-card.selected { background: var(--mwp-accent-tint); box-shadow: inset 0 0 0 1.5px var(--mwp-accent); }
  .mwp-card-sel { position: absolute; z-index: 1; top: 12px; left: 12px; }
  .mwp-card-title {
    display: -webkit-box; margin-bottom: auto; overflow: hidden; font-weight: var(--fw-name);
    line-height: var(--lh-2); overflow-wrap: anywhere; -webkit-box-orient: vertical; -webkit-line-clamp: 2;
  }
  .mwp-card-meta { overflow: hidden; color: var(--mwp-muted); font-size: var(--fs-2); text-overflow: ellipsis; white-space: nowrap; }
  .mwp-card-dl:disabled { color: var(--mwp-muted); }

  .mwp-card-img {
    width: 100%; aspect-ratio: 1; border-radius: var(--r-2); background: var(--thumb-bg, #12141c); object-fit: cover;
  }
  :is(.mwp-card-img, .mwp-q-img):not(.loaded) {
    background: linear-gradient(100deg, var(--bg-hover, #2d2f33) 35%, var(--bg-active, #3a3c40) 50%, var(--bg-hover, #2d2f33) 65%) 0 0 / 300% 100%;
    color: transparent; animation: mwp-shimmer 1.4s linear infinite;
  }
  /* An empty picture: without any, the browser draws a frame of its own. */
  :is(.mwp-card-img, .mwp-q-img):not([src], .failed) {
    content: url("data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg'/%3E");
  }
  :is(.mwp-card-img, .mwp-q-img).failed { position: relative; cursor: pointer; }
  :is(.mwp-card-img, .mwp-q-img).failed::after {
    content: attr(alt); position: absolute; inset: 0; display: grid; place-items: center; padding: var(--s-4);
    border-radius: inherit; background: var(--thumb-bg, #12141c); color: var(--on-glass-2, #b4b9c4);
    font-size: var(--fs-1); line-height: 16px; text-align: center;
  }
  .mwp-q-img.failed::after { content: "↻"; }
  @keyframes mwp-shimmer { from { background-position: 100% 0; } to { background-position: 0 0; } }

  #mwp-q-list { flex: 1; min-height: 0; padding: 0 var(--s-6) var(--s-6); }
  #mwp-q-bar-wrap { margin: 0 var(--s-6) var(--s-4); }
  #mwp-q-stats { flex: 1; }
  .mwp-q-item { display: flex; align-items: center; gap: var(--s-5); min-height: 52px; padding: var(--s-2) 0; }
  .mwp-q-img { width: 56px; height: 42px; flex: none; border-radius: var(--r-1); background: var(--thumb-bg, #12141c); object-fit: cover; }
  .mwp-q-text { flex: 1; min-width: 0; }
  .mwp-q-title { font-weight: var(--fw-name); }
  .mwp-q-source, .mwp-q-status { color: var(--mwp-muted); font-size: var(--fs-2); line-height: var(--lh-2); }
  .mwp-q-status { flex: none; }
  .mwp-q-status:is(.running, .done) { color: var(--mwp-accent); }
  .mwp-q-status.failed { color: var(--mwp-danger); }
  .mwp-q-status.cancelled { color: var(--text-1, #e9eaed); }
  .mwp-q-empty { padding: var(--s-9) 0; text-align: center; }

  #mwp-tab-auto { display: block; padding: 0 var(--s-6) var(--s-6); overflow: hidden auto; }
  .mwp-task { display: flex; flex-direction: column; align-items: flex-start; gap: var(--s-4); padding: var(--s-5) 0; }
  .mwp-task + .mwp-task { border-top: 1px solid var(--mwp-line); }
  .mwp-task .mwp-row { width: 100%; }
  .mwp-task > h3 + p { color: var(--text-2, #bcc0c8); }
  #mwp-bulk-max { flex: none; width: 72px; }

  .mwp-ok { color: var(--mwp-accent); }
  .mwp-err { color: var(--mwp-danger); }
  .mwp-spin {
    display: inline-block; width: 12px; height: 12px; margin-right: 6px; vertical-align: -1px; border: 2px solid var(--mwp-line);
    border-top-color: var(--mwp-accent); border-radius: 50%; animation: mwp-turn 0.7s linear infinite;
  }
  @keyframes mwp-turn { to { transform: rotate(1turn); } }
  @media (prefers-reduced-motion: reduce) {
    .mwp-spin { animation-duration: 4s; }
    :is(.mwp-card-img, .mwp-q-img) { animation: none !important; }
  }
`;
