import type { PluginPermission } from "../../plugins/plugin-manifest.ts";
import { el } from "../../shell/element.ts";
import { translate, translateKey } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";

/** All that a plug-in can ask for, in the order in which it is explained. */
export const pluginPermissionGroups = {
  data: [
    "models:read",
    "models:write",
    "models:delete",
    "files:read",
    "files:write",
    "collections:read",
    "collections:write",
  ],
  events: ["events:subscribe", "events:emit"],
  storage: ["storage:read", "storage:write"],
  agent: ["agent:tools", "memory:retrieve", "workflows:orchestrate"],
  ui: ["ui:toolbar", "ui:contextmenu", "ui:settings", "ui:commands"],
  ext: ["fileTypes:register", "plugins:communicate"],
  network: ["network:fetch", "network:proxy"],
  product: ["productpack:extend"],
} as const satisfies Record<string, readonly PluginPermission[]>;

export const pluginPermissionTotal = Object.values(pluginPermissionGroups).flat().length;

/** Those that an installation asks about. */
export const sensitiveInstallPermissions: ReadonlySet<string> = new Set<PluginPermission>([
  "models:delete",
  "files:write",
  "storage:write",
  "network:fetch",
  "network:proxy",
  "plugins:communicate",
  "workflows:orchestrate",
]);

/** Those that the overview marks. */
export const sensitivePermissions: ReadonlySet<string> = new Set([
  ...sensitiveInstallPermissions,
  "productpack:extend",
]);

/** What a permission allows; one that isn't known is its own text. */
export function permissionLabel(permission: string): string {
  const key = `settingsWindow.perms.item.${permission.replace(":", "_")}`;
  const text = translateKey(key);
  return text === key ? permission : text;
}

export function permissionPill(permission: string, isSensitive: boolean): HTMLElement {
  const title = permissionLabel(permission);
  if (!isSensitive) return el("span", { className: "chip", title }, el("span", {}, permission));
  const mark = icon("triangle-alert", 14);
  mark.setAttribute("role", "img");
  mark.setAttribute("aria-label", translate("settingsWindow.perms.sensitive"));
  return el("span", { className: "chip perm-pill--sensitive", title }, mark, el("span", {}, permission));
}
