/*
 * Builds the descriptive part that installed and offered plug-ins share on their cards. The
 * callers add their own badges, facts and labels; the order of the lines and the texts for missing
 * values are settled here. The permission pills are a function of their own, because the details
 * of an installed plug-in show them in full.
 */
import { textsOf } from "../../../common/exact-record.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { permissionPill, sensitiveInstallPermissions } from "./plugin-permissions.ts";

/** What the cards of both lists say of a plug-in. */
interface PluginAbout {
  id: string;
  name: string;
  /** Beside the name. */
  badges: (HTMLElement | false)[];
  description: string;
  version: string;
  author: string;
  /** What else there is to know, in a few words each. */
  facts: readonly string[];
  /** Under which it can be found. */
  labels: readonly string[];
  releaseNotes?: string;
  dependencies?: Readonly<Record<string, string>>;
  permissions?: unknown;
}

const PERMISSIONS_SHOWN = 4;

export function pluginAbout(plugin: PluginAbout): HTMLElement[] {
  const { id, name, badges, description, version, author, facts, labels, releaseNotes, permissions } = plugin;
  // Each entry becomes a name and a version: `{ "core": ">=1.2" }` gives "core >=1.2".
  const dependencies = Object.entries(plugin.dependencies ?? {}).map(([needed, least]) => `${needed} ${least}`);
  const needs = `${translate("settings.pluginDependencies")}: ${dependencies.join(", ")}`;
  const count = textsOf(permissions).length;
  // Joined with dots into one line, such as "v1.2.0 · author · permission count · facts". A count
  // of 0 is left out, since the pills' line already says that there are none.
  const summary = [
    `v${version}`,
    author || translate("settings.pluginUnknownAuthor"),
    ...(count > 0 ? [translate("settings.pluginPermissionCount", count)] : []),
    ...facts,
  ];
  // Title, description, summary and permissions are there for every plug-in; the lines between
  // them appear only when they have something to say.
  return [
    el("div", { className: "rp-title" }, el("b", { className: "cut", title: name || id }, name || id), ...badges),
    el("p", {}, description || translate("settings.pluginNoDescription")),
    el("p", { className: "hint num" }, summary.join(" · ")),
    ...(releaseNotes ? [el("p", { className: "hint" }, releaseNotes)] : []),
    ...(dependencies.length > 0 ? [el("p", { className: "hint num" }, needs)] : []),
    ...(labels.length > 0 ? [el("div", { className: "chips" }, ...labels.map(label))] : []),
    permissionPills(permissions, PERMISSIONS_SHOWN),
  ];
}

/** The first permissions, and how many there are besides. */
export function permissionPills(permissions: unknown, shown = Number.POSITIVE_INFINITY): HTMLElement {
  const declared = textsOf(permissions);
  if (declared.length === 0) return el("p", { className: "hint" }, translate("settings.pluginNoPermissions"));
  // With 7 permissions and `shown` at 4 there are 4 pills and a chip for the other 3. Without a
  // limit `slice` takes all of them and `more` is 0.
  const pills = declared
    .slice(0, shown)
    .map((permission) => permissionPill(permission, sensitiveInstallPermissions.has(permission)));
  const more = declared.length - pills.length;
  if (more > 0) pills.push(label(translate("settings.pluginMorePermissions", more)));
  return el("div", { className: "chips" }, ...pills);
}

function label(text: string): HTMLElement {
  return el("span", { className: "chip dimmed" }, text);
}
