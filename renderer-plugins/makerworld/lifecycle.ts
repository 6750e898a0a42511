/*
 * One plug-in object carries all state, and `activate` must give it its first shape before
 * anything else uses it: fields first, then the host API wrapped to wait out rate refusals, the
 * stored queue, the agent tools and finally the ways in. Header button, command and the sign-in
 * event lead to `_open`, which builds the panel when there is none; `_close` merely hides it.
 * `deactivate` marks the object as ending before it waits for anything, then saves the queue and
 * takes the page elements and listeners away.
 */
import { el } from "../shared/element.ts";
import { needsSignIn } from "./cloud/cloud-refusals.ts";
import { readStoredQueue } from "./downloads/queue-storage.ts";
import { isDrawerShown } from "./drawer/drawer-elements.ts";
import type { Asset } from "./host-api.ts";
import type { Lifecycle, MakerWorld, MakerWorldError } from "./makerworld.ts";
import { createPatientApi } from "./patient-api.ts";
import { _RateLimiter } from "./rate-limiter.ts";

/**
 * The four left out are implemented by another module, yet `this` still offers them, because the
 * object is typed with `ThisType<MakerWorld>`.
 */
type Operations = Omit<Lifecycle, "_registerAgentTools" | "_toolRegion" | "_toolLimit" | "_toolOffset">;

/** Others in the page ask whether this plug-in is there. */
const page = window as unknown as { __makerworldPluginActive?: boolean };
const LOGIN_NEEDED = "mw:login-needed";

/** Starts and ends the plug-in, and opens its drawer. */
export const lifecycle: Operations & ThisType<MakerWorld> = {
  async activate(api) {
    resetState(this);
    this._api = createPatientApi(api);
    // The function is detached from `i18n` here, and `commandTexts` even calls it without any
    // object, so it must not depend on its `this`.
    this._t = api.i18n.t;
    this._clearImageCache();
    this._queue.items = readStoredQueue();
    // Awaited before the button, command and listener exist: if this rejects, activation ends here
    // and none of them is added.
    await this._registerAgentTools();

    this._headerBtn = this._addHeaderButton();
    this._openCmd = api.ui.addCommand({ id: "open", ...commandTexts(this), handler: () => this._open() });
    this._unsubLang = api.i18n.onLangChanged(() => translate(this));
    this._loginNeededHandler = () => void this._open(true);
    // The handler is kept in a field because `removeEventListener` needs the very same function to
    // take it away.
    window.addEventListener(LOGIN_NEEDED, this._loginNeededHandler);
    this._detailAction = api.ui.addDetailAction({
      label: this._t("detail.mwDownloadBtn"),
      icon: "download",
      tooltip: this._t("makerworld.headerBtnTitle"),
      isVisible: isFromMakerWorld,
      onClick: async (asset, button) => {
        if (!asset?.sourceUrl) return;
        await this._downloadExistingModel({ modelId: asset.id, sourceUrl: asset.sourceUrl, button });
      },
    });
    page.__makerworldPluginActive = true;
    // The assistant asks in the region that has an account, also before the drawer was ever open.
    void this._checkAuth();
  },

  /** What the program itself takes away, the command and the detail action, is left to it. */
  async deactivate() {
    // These marks come before the first await, so work that resumes while the tools are being
    // unregistered already finds the plug-in ending.
    this._deactivating = true;
    this._downloadRecovery = null;
    // A new object equals no earlier one, so an epoch that somebody still holds stops matching.
    this._downloadEpoch = {};
    this._clearSmsAttempt();
    await unregisterTools(this);

    this._queue.paused = true;
    // Must precede the save: an item stored as running would be recorded as under way although
    // nobody is downloading it any more.
    for (const item of this._queue.items) if (item.status === "running") item.status = "pending";
    this._queueSave();

    this._headerBtn.remove();
    this._cancelSearchView();
    this._panel?.remove();
    this._panel = null;
    this._imgObserver?.disconnect();
    this._imgObserver = null;
    this._unsubLang();
    this._releaseImages("grid");
    this._releaseImages("queue");
    // An object URL keeps its blob in memory until it is revoked or the page goes, and the page
    // outlives the plug-in.
    for (const url of this._imageObjectUrls) URL.revokeObjectURL(url);
    this._imageObjectUrls.clear();
    this._clearImageCache();
    window.removeEventListener(LOGIN_NEEDED, this._loginNeededHandler);
    page.__makerworldPluginActive = false;
  },

  _addHeaderButton() {
    const button = el("button", { id: "mwp-header-btn", type: "button", className: "icon-btn" }, "🐼");
    button.dataset.repeated = "false"; // the second half of a double click doesn't close what the first has opened
    nameButton(button, this._t("makerworld.headerBtnTitle"));
    const highlight = (colour: string) => () => {
      button.style.color = colour;
      button.style.boxShadow = colour && `inset 0 0 0 1px ${colour}`;
    };
    button.addEventListener("pointerenter", highlight("var(--accent)"));
    button.addEventListener("pointerleave", highlight(""));
    button.addEventListener("click", () => this._toggle());
    const settings = document.getElementById("settings-btn");
    // Without a settings button it goes to the end of the header; without a header either, it
    // stays unattached but is still returned, so later calls can use it.
    if (settings) settings.before(button);
    else document.getElementById("header")?.append(button);
    return button;
  },

  _toggle() {
    if (isDrawerShown(this)) this._close();
    else void this._open();
  },

  async _open(showLogin = false) {
    if (this._deactivating) return; // a download that was still running may ask for an account now
    // The panel survives closing, so this runs at the first opening and again after `translate`
    // has dropped a hidden one.
    if (!this._panel) {
      this._injectCSS();
      this._panel = this._buildPanel();
      document.body.append(this._panel);
    }
    this._panel.hidden = false;
    this._renderDownloadRecovery();
    // The drawer may be visible already, as when the sign-in event arrives; releasing first lets
    // both scopes start afresh.
    this._releaseImages("grid");
    this._releaseImages("queue");
    this._observeImages("grid");
    this._observeImages("queue");
    // Has to finish before the next line: after `resetState` both regions count as signed out, and
    // a user with a stored session would be shown the form.
    await this._checkAuth();
    const isSignedIn = this._state.global.loggedIn || this._state.china.loggedIn;
    if (showLogin && !isSignedIn) this._showLoginForm("global");
  },

  _close() {
    this._clearSmsAttempt();
    this._cancelSearchView();
    if (this._panel) this._panel.hidden = true;
    this._releaseImages("grid");
    this._releaseImages("queue");
    this._clearImageCache();
  },

  _q<Found extends HTMLElement>(id: string) {
    return this._panel?.querySelector<Found>(`#${id}`) ?? null;
  },

  _errorMessage(error) {
    const failure = (error ?? {}) as Partial<MakerWorldError>;
    // Asked before the message is looked at, so the translated request to sign in wins over the
    // error's own text. A null error becomes an empty record and ends as the network error.
    if (needsSignIn(failure)) return this._t("makerworld.signInRequired");
    return failure.message || this._t("makerworld.networkError");
  },

  _activeRegion() {
    // China is chosen only when it alone is signed in; with both or neither, the answer is global.
    return !this._state.global.loggedIn && this._state.china.loggedIn ? "china" : "global";
  },

  _esc(text) {
    // The ampersand must go first: otherwise `<` would become `&lt;` and then `&amp;lt;`. Single
    // quotes stay, so attribute values need double quotes around them.
    return String(text ?? "")
      .replaceAll("&", "&amp;")
      .replaceAll("<", "&lt;")
      .replaceAll(">", "&gt;")
      .replaceAll('"', "&quot;");
  },
};

function resetState(plugin: MakerWorld): void {
  // Containers are replaced, not emptied, so whoever still holds the old queue or selection can't
  // change the new one.
  Object.assign(plugin, {
    _deactivating: false,
    _downloadRecovery: null,
    _recoveryFlight: null,
    _downloadAttempt: 0,
    _downloadEpoch: {},
    _panel: null,
    _state: { global: { loggedIn: false, email: "" }, china: { loggedIn: false, email: "" } },
    _search: { q: "", sort: "likeCount", page: 1, total: 0 },
    _selected: new Set(),
    _rl: new _RateLimiter(1, 3),
    _loginRegion: "global",
    _tab: "search",
    _queue: { items: [], running: false, paused: false },
    _imageObjectUrls: new Set(),
    _imageScopes: new Map(),
    _imageJobs: [],
    _imageActive: plugin._imageActive || 0, // requests of an earlier activation may still be on their way
    _agentToolNames: [],
  } satisfies Partial<MakerWorld>);
}

/** A drawer that is shown keeps its language; a hidden one is built anew when it next opens. */
function translate(plugin: MakerWorld): void {
  if (plugin._openCmd) Object.assign(plugin._openCmd, commandTexts(plugin));
  nameButton(plugin._headerBtn, plugin._t("makerworld.headerBtnTitle"));
  if (!plugin._panel || isDrawerShown(plugin)) return;
  plugin._panel.remove();
  plugin._panel = null;
}

function commandTexts({ _t }: MakerWorld) {
  return { label: _t("makerworld.cmdLabel"), description: _t("makerworld.cmdDescription") };
}

/** Its sign alone tells nothing to somebody who can't see it. */
function nameButton(button: HTMLButtonElement, name: string): void {
  button.title = name;
  button.ariaLabel = name;
}

async function unregisterTools({ _api, _agentToolNames }: MakerWorld): Promise<void> {
  // `splice(0)` empties the plug-in's own array at once, so a second call finds no name left to
  // unregister.
  for (const name of _agentToolNames.splice(0)) {
    // Caught for each name, so one failure neither keeps the other tools registered nor stops the
    // rest of `deactivate`.
    try {
      await _api.agent.unregisterTool(name);
    } catch (error) {
      console.warn(`[MakerWorld] Failed to unregister Agent tool ${name}: ${(error as Error).message}`);
    }
  }
}

function isFromMakerWorld(asset: Asset | null): boolean {
  return asset?.source === "makerworld" && Boolean(asset.sourceUrl);
}
