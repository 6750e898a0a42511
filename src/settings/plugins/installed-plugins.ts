/*
 * Keeps the list of installed plug-ins in step with the server and passes clicks on the cards to
 * the lifecycle functions. Rendering fetches the filtered catalogue, remembers it in `listed` and
 * draws it; a click finds its plug-in in that same list by the card's id. A guard drops answers
 * that a newer request has overtaken. After each finished action the caller's `onChange` runs.
 */
import { apiClient } from "../../shell/api.ts";
import { byId, setText } from "../../shell/element.ts";
import { failureReason } from "../../shell/failure-reason.ts";
import { type TextKey, translate } from "../../shell/i18n.ts";
import { createLateAnswerGuard } from "../../shell/late-answers.ts";
import { createKeptRows } from "../../shell/lists/kept-rows.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import { type CardAction, createPluginCard, type ListedPlugin } from "./plugin-card.ts";
import { confirmUninstall, reloadPlugin, rpUninstall, togglePluginEnabled } from "./plugin-lifecycle.ts";

const answers = createLateAnswerGuard();
const showCards = createKeptRows(({ id }: ListedPlugin) => id, createPluginCard);
/**
 * What was drawn last. Clicks and redraws work from it without asking the server, so it has to
 * change together with the cards, as `show` does.
 */
let listed: readonly ListedPlugin[] = [];

/** Binds the cards of the plug-ins that are there. `onChange` is called whenever a button has done its work. */
export function bindInstalledPlugins(onChange: () => Promise<void>): void {
  const actions: Record<CardAction, (plugin: ListedPlugin, button: HTMLButtonElement) => Promise<void>> = {
    reload: (plugin, button) => change(button, "settings.pluginReloading", () => reloadPlugin(plugin)),
    toggle: (plugin, button) =>
      change(button, plugin.enabled ? "settings.disabling" : "settings.enabling", () => togglePluginEnabled(plugin)),
    uninstall: async ({ id }, button) => {
      // The question comes before `change`, so a refusal neither marks the card as busy nor
      // triggers `onChange`.
      if (await confirmUninstall(id)) await change(button, "settings.uninstalling", () => rpUninstall(id));
    },
  };
  byId("rp-list")?.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLButtonElement>("button[data-action]");
    const card = button?.closest<HTMLElement>("[data-plugin-id]");
    // A click outside a card's action buttons leaves the id undefined, which matches no plug-in.
    const plugin = listed.find(({ id }) => id === card?.dataset.pluginId);
    if (button && plugin) void actions[button.dataset.action as CardAction](plugin, button);
  });

  async function change(button: HTMLButtonElement, progress: TextKey, work: () => Promise<void>): Promise<void> {
    const card = button.closest("[data-plugin-id]");
    card?.setAttribute("aria-busy", "true");
    // The busy mark must go before `onChange`, since a busy card refuses to be redrawn and would
    // keep its old state. It goes after a failure too, but then the error passes on and `onChange`
    // isn't called.
    await disableDuring(button, work, translate(progress)).finally(() => card?.removeAttribute("aria-busy"));
    await onChange();
  }
}

/** Lists the plug-ins that are there, as far as the filters want them. */
export async function renderInstalledPlugins(): Promise<void> {
  answers.forget();
  // Taken before the request and checked after it, in the failure branch as well, so that a late
  // error can't wipe a newer list.
  const isWanted = answers.ask();
  const filters = { q: filterText("rp-plugin-filter"), category: filterText("rp-category-filter") };
  // Empty filters are left out of the query: `q` "mqtt" with no category gives `?q=mqtt`. What
  // remains also decides which text an empty result gets.
  const given = Object.entries(filters).filter(([, text]) => text);
  // Cards already shown stay during a new request; the loading text is for an empty list.
  if (listed.length === 0) setText("rp-empty", translate("settings.loading"));
  try {
    const query = new URLSearchParams(given);
    const { plugins } = await apiClient.get<{ plugins: ListedPlugin[] }>(`/api/plugins/catalog?${query}`);
    if (!isWanted()) return;
    const nothing = given.length > 0 ? "settings.pluginNoMatchingPlugins" : "settings.noRendererPlugins";
    show(plugins, plugins.length === 0 ? translate(nothing) : "");
  } catch (error) {
    if (isWanted()) show([], translate("settings.loadFailedPrefix") + failureReason(error));
  }
}

/** Shows anew how the plug-ins are, as far as the page knows it. */
export function redrawInstalledPlugins(): void {
  // With nothing listed, the message in `rp-empty` stays untouched.
  if (listed.length > 0) showCards(byId("rp-list"), listed);
}

function show(plugins: readonly ListedPlugin[], message: string): void {
  listed = plugins;
  showCards(byId("rp-list"), plugins);
  setText("rp-empty", message);
}

function filterText(id: string): string {
  return byId<HTMLInputElement | HTMLSelectElement>(id)?.value.trim() ?? "";
}
