/** The page's own dialogs give the look; this makes one of them a drawer. */
export const DRAWER_STYLE = `
  #ppc-overlay { z-index: 850; align-items: stretch; justify-content: flex-end; background: rgb(0 0 0 / 45%); }
  #ppc-drawer { width: 420px; max-width: 94%; height: 100%; max-height: none; border-radius: 0; }
  #ppc-drawer .dialog-body { gap: var(--s-5, 12px); }
  .ppc-section { display: grid; grid-template-columns: minmax(0, 1fr) auto; gap: 4px var(--s-4, 8px); }
  .ppc-section > label { grid-column: 1 / -1; }
  .ppc-status { color: var(--text-2, #bcc0c8); overflow-wrap: anywhere; }
  .ppc-status.is-error { color: var(--danger, #ff8279); }
  #ppc-summary { display: grid; gap: var(--s-5, 12px); }
  .ppc-grid { display: grid; grid-template-columns: minmax(0, 1fr) repeat(3, 80px); }
  .ppc-grid > :first-child { padding-right: var(--s-4, 8px); }
  .ppc-grid > div { display: grid; }
  .ppc-roles:empty { display: none; }
  .ppc-missing { color: var(--text-2, #bcc0c8); }
`;
