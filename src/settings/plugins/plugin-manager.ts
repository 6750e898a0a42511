import { isOfferedHere } from "../../shell/desktop-bridge.ts";
import { byId, el, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import { createTabs } from "../../shell/tabs.ts";
import { onCategorySelected, openSettingsWindow } from "../settings-window.ts";
import { bindExtensions, renderExtensionList } from "./extensions-pane.ts";
import { bindInstalledPlugins, redrawInstalledPlugins, renderInstalledPlugins } from "./installed-plugins.ts";
import { bindOfferedPlugins, renderRemoteCatalog } from "./offered-plugins.ts";
import { renderPluginPermissions } from "./permissions-pane.ts";
import { pluginCategoryKeys } from "./plugin-card.ts";
import { chooseLocalPlugin, installLocalPlugin } from "./plugin-install.ts";
import { renderPluginQuotas } from "./quota-pane.ts";

type ManagerTab = keyof typeof PANES;

const PANES = {
  rp: renderPluginCatalog,
  perms: renderPluginPermissions,
  quota: renderPluginQuotas,
  ext: renderExtensionList,
};
const TYPING_PAUSE_MS = 300;

const tabs = createTabs(Object.keys(PANES) as ManagerTab[], { prefix: "pm-", onSelect: showPane });
let selectedTab: ManagerTab = "rp";

/** Binds the category of the settings window in which plug-ins are managed. */
export function initPluginManager(): void {
  tabs.bind();
  setHidden("pm-tab-ext", !isOfferedHere("listExtensions"));
  onCategorySelected("plugins", () => tabs.select(selectedTab));
  byId("plugins-btn")?.addEventListener("click", () => void openPluginsModal());
  bindExtensions();
  bindPluginCenter();
}

/** Opens the window with the list of plug-ins, whatever was shown there last. */
export async function openPluginsModal(): Promise<void> {
  selectedTab = "rp";
  await openSettingsWindow("plugins");
}

function showPane(tab: ManagerTab): void {
  selectedTab = tab;
  void PANES[tab]();
}

/** The pane with the plug-ins that are there and those that are offered. */
function bindPluginCenter(): void {
  bindInstalledPlugins(renderPluginCatalog);
  bindOfferedPlugins(renderPluginCatalog);
  const install = byId<HTMLButtonElement>("rp-install-btn");
  install?.addEventListener("click", () => void installFrom(install));
  for (const id of ["rp-discover-btn", "rp-refresh-btn"]) {
    byId(id)?.addEventListener("click", () => void renderPluginCatalog());
  }

  byId("rp-category-filter")?.append(
    ...Object.entries(pluginCategoryKeys).map(([value, key]) =>
      el("option", { value, "data-i18n": key }, translate(key)),
    ),
  );
  byId("rp-category-filter")?.addEventListener("change", () => void renderInstalledPlugins());
  let typing: ReturnType<typeof setTimeout>;
  byId("rp-plugin-filter")?.addEventListener("input", () => {
    clearTimeout(typing);
    typing = setTimeout(renderInstalledPlugins, TYPING_PAUSE_MS);
  });
  document.addEventListener("qv:plugin-state-sync", () => {
    if (selectedTab === "rp") void renderInstalledPlugins();
  });
  // Plug-ins that were still starting when they were listed have started, or not, by now.
  document.addEventListener("qv:ui-updated", redrawInstalledPlugins);
}

async function renderPluginCatalog(): Promise<void> {
  void renderRemoteCatalog();
  await renderInstalledPlugins();
}

async function installFrom(button: HTMLButtonElement): Promise<void> {
  const sourcePath = await chooseLocalPlugin();
  if (!sourcePath) return;
  await disableDuring(button, () => installLocalPlugin(sourcePath));
  await renderPluginCatalog();
}

declare global {
  interface Window {
    openPluginsModal?: typeof openPluginsModal;
  }
}
window.openPluginsModal = openPluginsModal;
