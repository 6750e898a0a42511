import { byId, el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";

/** Fills a pane with what has to be asked for first. Until then, and when that fails, the pane says so. */
export async function fillPane(id: string, ask: () => Promise<HTMLElement[]>): Promise<void> {
  const pane = byId(id);
  pane?.replaceChildren(el("p", { className: "hint" }, translate("common.loading")));
  try {
    pane?.replaceChildren(...(await ask()));
  } catch {
    pane?.replaceChildren(el("p", { className: "tone-danger" }, translate("settingsWindow.agentTools.loadFailed")));
  }
}
