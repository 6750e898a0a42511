/*
 * Fills the permissions pane with a legend of the known permissions by group, followed by one card
 * per installed plug-in with those it declares. `fillPane` calls the function given to it and
 * shows the loading and failure texts, so the code here builds elements and lets errors pass.
 * Legend and cards take labels and sensitivity from the same permission tables.
 */
import { textsOf } from "../../../common/exact-record.ts";
import { apiClient } from "../../shell/api.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { fillPane } from "./fill-pane.ts";
import {
  permissionLabel,
  permissionPill,
  pluginPermissionGroups,
  pluginPermissionTotal,
  sensitivePermissions,
} from "./plugin-permissions.ts";

interface PluginWithPermissions {
  name: string;
  /** Anything that a manifest holds. */
  permissions: unknown;
}

type PermissionGroup = keyof typeof pluginPermissionGroups;

/** Explains what plug-ins can ask for, and lists what each of them does ask for. */
export async function renderPluginPermissions(): Promise<void> {
  await fillPane("plugin-perms-content", async () => {
    // A rejected request leaves through this callback and becomes the pane's failure text, in
    // place of the legend too.
    const { plugins } = await apiClient.get<{ plugins: PluginWithPermissions[] }>("/api/plugins");
    const none = el("p", { className: "hint" }, translate("settingsWindow.perms.noPlugins"));
    // The legend doesn't depend on any plug-in, so it comes even when none is installed.
    return [permissionLegend(), ...(plugins.length > 0 ? plugins.map(permissionCard) : [none])];
  });
}

function permissionLegend(): HTMLElement {
  // `Object.entries` widens the keys to plain strings. The cast brings back the group names, from
  // which the typed translation key is put together below.
  const groups = Object.entries(pluginPermissionGroups) as [PermissionGroup, readonly string[]][];
  return el(
    "div",
    { className: "perm-legend" },
    ...groups.map(([group, permissions]) =>
      el(
        "section",
        {},
        el("h3", { className: "sec-label" }, translate(`settingsWindow.perms.group.${group}`)),
        ...permissions.map(legendRow),
      ),
    ),
  );
}

function legendRow(permission: string): HTMLElement {
  const isSensitive = sensitivePermissions.has(permission);
  return el(
    "div",
    { className: isSensitive ? "perm-legend-row perm-legend-row--sensitive" : "perm-legend-row" },
    el("code", {}, permission),
    el("span", {}, permissionLabel(permission)),
    isSensitive && el("span", {}, translate("settingsWindow.perms.sensitive")),
  );
}

function permissionCard({ name, permissions }: PluginWithPermissions): HTMLElement {
  // The manifest's value is unchecked, so it goes through `textsOf` once, and the count, the pills
  // and the "none" text all rest on that one list.
  const declared = textsOf(permissions);
  return el(
    "section",
    { className: "perm-card" },
    el(
      "div",
      { className: "row" },
      el("h3", { className: "cut", title: name }, name),
      el(
        "span",
        { className: "hint num" },
        translate("settingsWindow.perms.countSuffix", declared.length, pluginPermissionTotal),
      ),
    ),
    declared.length > 0
      ? el("div", { className: "chips" }, ...declared.map((one) => permissionPill(one, sensitivePermissions.has(one))))
      : el("p", { className: "hint" }, translate("settingsWindow.perms.none")),
  );
}
