/*
 * Defines what the server says of an installed plug-in and draws the card for it. The card's frame
 * and buttons are created once per id, and `show` then fills them from the newest data. The state
 * shown combines the server's record with what the running page knows in two `window` registries.
 * The action buttons have no listeners here: they carry `data-action`, which the click handler on
 * the list reads together with the card's `data-plugin-id`.
 */
import { textsOf } from "../../../common/exact-record.ts";
import { el } from "../../shell/element.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { permissionPills, pluginAbout } from "./plugin-about.ts";

/** A plug-in as the server lists it. */
export interface ListedPlugin {
  id: string;
  name: string;
  version: string;
  description: string;
  author: string;
  /**
   * "builtin" hides the uninstall button; any other value is labelled as the user's own.
   */
  source: string;
  /** False when the user has switched it off, and when this release doesn't run it. */
  enabled: boolean;
  releaseUnavailable: boolean;
  /** What the page last told the server. */
  state: string;
  lastError: string | null;
  crashCount: number;
  experimental: boolean;
  /** Of these two, a manifest can hold anything. */
  permissions: unknown;
  activationEvents: unknown;
  dependencies: Record<string, string>;
  entryPoint: string;
  license: string | null;
  homepage: string | null;
  repository: string | null;
  categories: string[];
  catalog: { featured: boolean; verified: boolean };
}

/**
 * Written into `data-action` and used by the list's click handler as the key of its action, so a
 * new value needs an entry there.
 */
export type CardAction = "reload" | "toggle" | "uninstall";

/**
 * A category that isn't in here is passed to `translateKey` as it stands.
 */
export const pluginCategoryKeys: Readonly<Record<string, TextKey>> = {
  "asset-management": "settings.pluginCategoryAssetManagement",
  "maker-workflow": "settings.pluginCategoryMakerWorkflow",
  "platform-connector": "settings.pluginCategoryPlatformConnector",
  automation: "settings.pluginCategoryAutomation",
  preview: "settings.pluginCategoryPreview",
  agent: "settings.pluginCategoryAgent",
  "developer-tools": "settings.pluginCategoryDeveloperTools",
};

/**
 * Also used as a CSS class of the badge, so renaming one means changing the styles.
 */
type Tone = "active" | "error" | "disabled";

/**
 * "unavailable" and "pending" can be decided by `displayState` itself, whatever the server
 * reported. A state without an entry shows its own name in the "disabled" tone.
 */
const STATES: Readonly<Record<string, { text: TextKey; tone: Tone }>> = {
  unavailable: { text: "settings.pluginReleaseUnavailable", tone: "disabled" },
  active: { text: "settings.state.active", tone: "active" },
  error: { text: "settings.state.error", tone: "error" },
  disabled: { text: "settings.state.disabled", tone: "disabled" },
  unknown: { text: "settings.state.unknown", tone: "disabled" },
  pending: { text: "settings.state.pending", tone: "disabled" },
  loading: { text: "settings.state.loading", tone: "disabled" },
};

/** A plug-in that is there, with what can be done about it. The buttons stay while the rest is drawn anew. */
export function createPluginCard(id: string) {
  const about = el("div", { className: "rp-about" });
  // `show` replaces the content but not the `hidden` flag, so details that the user has opened
  // stay open when the card is redrawn.
  const details = el("div", { className: "rp-details", hidden: true });
  // Without a `data-action`, so the list's click handler passes over it and its own listener below
  // does the work.
  const info = el("button", { type: "button", className: "icon-btn", "aria-expanded": false }, icon("info"));
  const reload = actionButton("reload");
  const toggle = actionButton("toggle");
  const uninstall = actionButton("uninstall");
  const actions = el("div", { className: "actions" }, info, reload, toggle, uninstall);
  const root = el("article", { className: "rp-card", "data-plugin-id": id }, icon("plug", 24), about, actions, details);
  info.addEventListener("click", () => {
    details.hidden = !details.hidden;
    info.setAttribute("aria-expanded", String(!details.hidden));
  });
  return { root, show };

  function show(plugin: ListedPlugin): void {
    if (root.hasAttribute("aria-busy")) return; // the button that is at work would be ready to be pressed again
    // Worked out once, so that the frame, the badge and the reload button can't disagree.
    const state = displayState(plugin);
    root.classList.toggle("active-plugin", state === "active");
    about.replaceChildren(...aboutInstalled(plugin, state));
    details.replaceChildren(...pluginDetails(plugin));
    info.title = translate("settings.pluginDetails");
    reload.textContent = translate("settings.pluginReloadBtn");
    // Reloading is offered only in the error state.
    reload.hidden = state !== "error";
    // The buttons get their texts on every draw, so a redraw after a change of language reaches
    // them too.
    toggle.textContent = translate(plugin.enabled ? "settings.disableBtn" : "settings.enableBtn");
    // A plug-in that this release doesn't run can't be switched, though it can still be
    // uninstalled unless it is built in.
    toggle.disabled = plugin.releaseUnavailable;
    uninstall.textContent = translate("settings.uninstallBtn");
    uninstall.hidden = plugin.source === "builtin";
  }
}

/**
 * The first rule that fits wins: release, then switch, then the page's own registry, then the
 * server. An enabled plug-in that the registry doesn't know and the server calls "disabled" is
 * "pending"; one that the registry calls "active" is so even if the server still says "error".
 */
function displayState({ id, enabled, releaseUnavailable, state }: ListedPlugin): string {
  if (releaseUnavailable) return "unavailable";
  if (!enabled) return "disabled";
  // What the server was told last can be older than the switch.
  return window.__qvPluginRegistry?.[id]?.state ?? (state === "disabled" ? "pending" : state);
}

function aboutInstalled(plugin: ListedPlugin, state: string): HTMLElement[] {
  const { id, source, experimental, activationEvents, categories, catalog } = plugin;
  // The set exists only once something has created it; until then nothing counts as unsynced.
  const isUnsynced = window.__qvPluginStateSyncFailures?.has(id) ?? false;
  // Badges that are `false` are left for `el` to skip, while facts and labels are text lists and
  // therefore leave out what doesn't apply.
  return pluginAbout({
    ...plugin,
    badges: [
      badge(translateKey(STATES[state]?.text ?? state), STATES[state]?.tone ?? "disabled"),
      isUnsynced &&
        badge(translate("settings.pluginStateUnsynced"), "error", translate("settings.pluginStateUnsyncedHint")),
      el("span", { className: "hint" }, pluginSourceLabel(source)),
      experimental && el("span", { className: "tagline" }, translate("settings.pluginExperimental")),
    ],
    facts: [translate("settings.pluginActivationCount", textsOf(activationEvents).length)],
    labels: [
      ...(catalog.featured ? [translate("settings.pluginFeatured")] : []),
      ...(catalog.verified ? [translate("settings.pluginVerified")] : []),
      ...categories.map((category) => translateKey(pluginCategoryKeys[category] ?? category)),
    ],
  });
}

/**
 * The part behind the info button. Unlike the card's front it shows all the permissions, as no
 * limit is passed. Licence, homepage, repository and last error appear only when they are set.
 */
function pluginDetails(plugin: ListedPlugin): HTMLElement[] {
  const { id, entryPoint, activationEvents, license, homepage, repository, permissions, lastError } = plugin;
  // An empty or unusable list joins to an empty text, which gives way to the "none" text.
  const activation = textsOf(activationEvents).join(", ") || translate("settings.pluginNone");
  return [
    el(
      "dl",
      { className: "facts-grid" },
      ...fact("settings.pluginDetailId", id),
      ...fact("settings.pluginDetailEntry", entryPoint),
      ...fact("settings.pluginDetailActivation", activation),
      ...(license ? fact("settings.pluginDetailLicense", license) : []),
      ...(homepage ? fact("settings.pluginDetailHomepage", link(homepage)) : []),
      ...(repository ? fact("settings.pluginDetailRepository", link(repository)) : []),
    ),
    el("p", { className: "sec-label" }, translate("settings.pluginPermissionsLabel")),
    permissionPills(permissions),
    ...(lastError
      ? [
          el("p", { className: "sec-label" }, translate("settings.pluginLastError")),
          el("p", { className: "tone-danger" }, lastError),
        ]
      : []),
  ];
}

function pluginSourceLabel(source: string): string {
  return translate(source === "builtin" ? "settings.pluginSourceBuiltin" : "settings.pluginSourceUser");
}

function badge(text: string, tone: Tone, title = ""): HTMLElement {
  return el("span", { className: `state rp-state-badge ${tone}`, title }, text);
}

/**
 * Returns the term and its value as a pair without a wrapper, since the callers spread them
 * straight into the `dl`.
 */
function fact(name: TextKey, value: string | HTMLElement): HTMLElement[] {
  return [el("dt", {}, translate(name)), el("dd", {}, value)];
}

function link(address: string): HTMLElement {
  return el("a", { href: address, target: "_blank", rel: "noopener noreferrer" }, address);
}

/**
 * Has no text yet: the card's `show` sets it.
 */
function actionButton(action: CardAction): HTMLButtonElement {
  const className = `btn btn-small${action === "uninstall" ? " btn-quiet danger" : ""}`;
  return el("button", { type: "button", className, "data-action": action });
}
