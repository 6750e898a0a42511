/*
 * Fills the about pane of the settings and handles its buttons. Selecting the category runs
 * readAbout, which gathers answers from the server and the desktop bridge and builds one block per
 * subject. In a browser the bridge is absent, so calls to it are optional and have a fallback
 * text. Settings are saved one at a time, and a control goes back if its change isn't stored.
 * Update states, whether pushed by the desktop or asked for, pass through describeUpdaterState
 * into the same status line.
 */
import type { AppVersion, LegalDocument, UpdaterState } from "../../common/desktop-records.ts";
import { apiClient } from "../shell/api.ts";
import { type DesktopBridge, desktopBridge } from "../shell/desktop-bridge.ts";
import { errorMessage } from "../shell/display-values.ts";
import { el, setText } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { icon } from "../shell/icon-element.ts";
import { confirmDialog } from "../shell/overlays/dialogs.ts";
import { removeStored } from "../shell/page-storage.ts";
import { showToast } from "../shell/toast.ts";
import { fillPane } from "./plugins/fill-pane.ts";
import { onCategorySelected } from "./settings-window.ts";

interface AboutSettings {
  crashReportsEnabled: boolean;
  closeAction: string;
}

/** All that "reset all" takes back. */
const PREFERENCES = ["qb_shortcut_overrides", "qv-lang", "qv-theme", "qb_view_mode", "qb_card_size"];
/**
 * Leaves time to read the toast, which a reload at once would wipe away.
 */
const RELOAD_DELAY_MS = 800;
const BUILD_ID = /^[0-9a-f]{32}$/;
/**
 * Both patterns cover the whole value and take lowercase digits only, so a placeholder or a
 * shortened value isn't shown as if it were genuine.
 */
const SHA256 = /^[0-9a-f]{64}$/;
/**
 * The literal types are kept, so that the text key built from each ID can be checked by the
 * compiler.
 */
const DOCUMENTS = ["privacy", "support", "localData"] as const satisfies LegalDocument[];
/**
 * Functions and not finished texts, so that the language is the one in use when the state is told.
 * A status that is neither here nor handled in describeUpdaterState reads as not checked yet.
 */
const STATUS_TEXTS: Partial<Record<UpdaterState["status"], () => string>> = {
  checking: () => translate("settingsWindow.about.updatesChecking"),
  downloaded: () => translate("settingsWindow.about.updatesDownloaded"),
  "not-available": () => translate("settingsWindow.about.updatesCurrent"),
  "dev-skipped": () => translate("settingsWindow.about.updatesDevSkipped"),
  unavailable: () => translate("settingsWindow.about.updatesUnavailable"),
};

/** Tells which build runs, and holds what the user can decide about the program itself. */
export function initAboutPanel(): void {
  onCategorySelected("about", () => void fillPane("about-content", readAbout));
  // Subscribed once, at start; the status line itself is looked up by its ID each time a state
  // arrives.
  desktopBridge()?.onUpdaterStatus?.((state) => showUpdateStatus(describeUpdaterState(state)));
}

export function describeUpdaterState(state?: Partial<UpdaterState> | null): string {
  // Comes before the state is looked at: outside the desktop app the answer is the same whatever
  // the state.
  if (!desktopBridge()?.isDesktop) return translate("settingsWindow.about.updatesDesktopOnly");
  // The default covers a missing status, so null and an empty object both end in the idle text.
  const { status = "idle", availableVersion, progress, lastError } = state ?? {};
  if (status === "available") return translate("settingsWindow.about.updatesAvailable", availableVersion ?? "");
  // Progress may be null before the first figures arrive, and then 0 is shown.
  if (status === "downloading") return translate("settingsWindow.about.updatesDownloading", progress?.percent ?? 0);
  if (status === "error") return translate("settingsWindow.about.updatesError", lastError ?? "");
  return STATUS_TEXTS[status]?.() ?? translate("settingsWindow.about.updatesIdle");
}

/**
 * Only the app info is indispensable: if that request fails, the whole pane does. Desktop answers
 * may be null and settings have defaults, so the other blocks still appear.
 */
async function readAbout(): Promise<HTMLElement[]> {
  const info = await apiClient.get<{ name: string; version: string }>("/api/app-info");
  const version = await askDesktop("getAppVersion");
  const updater = await askDesktop("getUpdaterState");
  const settings = await apiClient
    .get<AboutSettings>("/api/settings")
    .catch(() => ({ crashReportsEnabled: false, closeAction: "tray" }));
  // The desktop's version wins over the server's, and an empty one falls back as well. Without a
  // tray the choice for the close button is left out.
  return [
    identity(info.name, version?.version || info.version, version),
    updates(updater, version?.updateFeedUrl || updater?.feedUrl),
    ...(version?.hasTray ? [closeButton(settings)] : []),
    crashReports(settings),
    documents(),
    licenses(),
    resetAll(),
  ];
}

/** Nothing where there is no desktop, or it doesn't know. */
async function askDesktop<Question extends "getAppVersion" | "getUpdaterState">(question: Question) {
  type Answer = Awaited<ReturnType<DesktopBridge[Question]>>;
  try {
    // A missing bridge, a missing method and an undefined answer all become null; the catch below
    // does the same for a call that fails. Callers thus have one case to handle.
    return ((await desktopBridge()?.[question]?.()) as Answer | undefined) ?? null;
  } catch {
    return null;
  }
}

function identity(name: string, version: string, build: AppVersion | null): HTMLElement {
  // Missing values are tested as empty text, which neither pattern accepts, so their lines are
  // left out.
  const { buildId, sourceSha256 } = build ?? {};
  return block(
    el("h3", { className: "title" }, `${name} v${version}`),
    ...(BUILD_ID.test(buildId ?? "") ? [fact(translate("settingsWindow.about.buildId"), buildId!)] : []),
    ...(SHA256.test(sourceSha256 ?? "") ? [fact(translate("settingsWindow.about.sourceDigest"), sourceSha256!)] : []),
  );
}

function updates(state: UpdaterState | null, feedUrl: string | undefined): HTMLElement {
  // The handler names the button it belongs to. That works because it runs on a click, when the
  // constant has long been assigned.
  const check = button(translate("settingsWindow.about.checkUpdates"), () => void checkForUpdates(check));
  check.id = "about-check-updates-btn";
  const status = el("p", { id: "about-update-status", role: "status" }, describeUpdaterState(state));
  return block(
    title(translate("settingsWindow.about.updatesTitle")),
    el("div", { className: "row" }, status, check),
    ...(feedUrl ? [fact(translate("settingsWindow.about.updateFeed"), feedUrl)] : []),
  );
}

async function checkForUpdates(check: HTMLButtonElement): Promise<void> {
  const bridge = desktopBridge();
  // Returns before the button is locked, so in a browser it can be clicked again.
  if (!bridge?.checkForUpdates) return showUpdateStatus(translate("settingsWindow.about.updatesDesktopOnly"));
  // Locked until the check is over, so that a second click can't start another one.
  check.disabled = true;
  showUpdateStatus(translate("settingsWindow.about.updatesChecking"));
  try {
    const outcome = await bridge.checkForUpdates();
    // The state is asked for after the check, as that is the newest. If the bridge has none, the
    // one in the outcome is used, if there is one; otherwise null gives the idle text.
    const state = (await bridge.getUpdaterState?.()) ?? ("state" in outcome ? outcome.state : null);
    showUpdateStatus(describeUpdaterState(state));
  } catch (error) {
    showUpdateStatus(translate("settingsWindow.about.updatesError", errorMessage(error)));
  }
  // Reached after a failure too, since the catch above doesn't throw again.
  check.disabled = false;
}

function showUpdateStatus(text: string): void {
  setText("about-update-status", text);
}

function closeButton(settings: AboutSettings): HTMLElement {
  const heading = title(translate("settingsWindow.about.closeActionTitle"));
  heading.id = "about-close-action-title";
  const select = el(
    "select",
    { id: "about-close-action-select", "aria-labelledby": heading.id },
    el("option", { value: "tray" }, translate("settingsWindow.about.closeActionTray")),
    el("option", { value: "quit" }, translate("settingsWindow.about.closeActionQuit")),
  );
  // Anything but "quit" counts as "tray", so the select never stands on a value it has no option
  // for. Afterwards this holds the last choice that was really saved.
  let stored = settings.closeAction === "quit" ? "quit" : "tray";
  select.value = stored;
  select.addEventListener("change", async () => {
    // Noted before the await, because the user may choose again while the request runs; what gets
    // remembered must be what was sent.
    const chosen = select.value;
    if (await save({ closeAction: chosen })) stored = chosen;
    else select.value = stored;
  });
  return block(
    heading,
    hint(translate("settingsWindow.about.closeActionDesc")),
    el("span", { className: "select boxed" }, select, icon("chevron-down", 14)),
  );
}

function crashReports({ crashReportsEnabled }: AboutSettings): HTMLElement {
  const toggle = el("input", { id: "about-crash-reports-toggle", type: "checkbox", checked: crashReportsEnabled });
  toggle.addEventListener("change", async () => {
    const { checked } = toggle;
    // A checkbox has two states, so the opposite of what was sent is what it showed before.
    if (!(await save({ crashReportsEnabled: checked }))) toggle.checked = !checked;
  });
  return block(
    title(translate("settingsWindow.about.crashReportsTitle")),
    hint(translate("settingsWindow.about.crashReportsDescription")),
    el("label", { className: "check-row" }, toggle, translate("settingsWindow.about.crashReportsToggleLabel")),
  );
}

/**
 * Sends just the changed setting and answers whether it was stored. A failure is told in a toast
 * and returned as false, so callers need no catch of their own and only put their control back.
 */
async function save(change: Partial<AboutSettings>): Promise<boolean> {
  try {
    await apiClient.post("/api/settings", change);
    return true;
  } catch (error) {
    showToast(errorMessage(error), "error");
    return false;
  }
}

function documents(): HTMLElement {
  const buttons = DOCUMENTS.map((id) => button(translate(`settingsWindow.about.${id}`), () => void openDocument(id)));
  return block(
    title(translate("settingsWindow.about.legalTitle")),
    hint(translate("settingsWindow.about.legalDescription")),
    el("div", { className: "about-buttons" }, ...buttons),
  );
}

async function openDocument(id: LegalDocument): Promise<void> {
  const bridge = desktopBridge();
  // The bridge answers with a reason if the document didn't open. Without a bridge the user learns
  // that this needs the desktop app.
  if (bridge?.openLegalDocument) tellFailure(await bridge.openLegalDocument(id));
  else showToast(translate("settingsWindow.about.desktopOnly"));
}

function licenses(): HTMLElement {
  const open = button(translate("settingsWindow.about.openLicenseFolder"), () => void openLicenses());
  open.id = "about-open-licenses-btn";
  return block(
    title(translate("settingsWindow.about.openSource")),
    hint(translate("settingsWindow.about.openSourceHint")),
    open,
  );
}

async function openLicenses(): Promise<void> {
  const bridge = desktopBridge();
  if (!bridge?.openLicenses) return showToast(translate("settingsWindow.about.desktopOnly"));
  // A rejected call is turned into its message, so both kinds of failure reach the user in the
  // same way.
  tellFailure(await bridge.openLicenses().catch(errorMessage));
}

/**
 * An empty reason means that it opened, and nothing is said.
 */
function tellFailure(reason: string): void {
  if (reason) showToast(translate("settingsWindow.about.documentOpenFailed", reason), "error");
}

function resetAll(): HTMLElement {
  const reset = button(translate("settingsWindow.about.resetAllSettings"), () => void resetPreferences());
  reset.id = "about-reset-all-btn";
  reset.classList.add("btn-danger");
  return block(reset, hint(translate("settingsWindow.about.resetAllHint")));
}

async function resetPreferences(): Promise<void> {
  const question = translate("settingsWindow.about.resetAllConfirm");
  const name = translate("settingsWindow.about.resetAllSettings");
  // Up to here nothing has been touched, so cancelling leaves the preferences as they were.
  if (!(await confirmDialog(question, { title: name, danger: true }))) return;
  PREFERENCES.forEach(removeStored);
  showToast(translate("settingsWindow.about.resetAllDone"), "success");
  // The running page may still use the old preferences; loading it again makes it start without
  // them.
  setTimeout(() => location.reload(), RELOAD_DELAY_MS);
}

function block(...children: HTMLElement[]): HTMLElement {
  return el("section", { className: "about-block" }, ...children);
}

function title(text: string): HTMLElement {
  return el("h3", { className: "title" }, text);
}

function hint(text: string): HTMLElement {
  return el("p", { className: "hint" }, text);
}

function fact(name: string, value: string): HTMLElement {
  return el("p", { className: "hint path" }, `${name}: ${value}`);
}

function button(text: string, act: () => void): HTMLButtonElement {
  const element = el("button", { type: "button", className: "btn" }, text);
  element.addEventListener("click", act);
  return element;
}
