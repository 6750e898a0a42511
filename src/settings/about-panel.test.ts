/*
 * Runs the about pane inside the application's real page markup, with a fake desktop bridge and a
 * fake server. The pane is set up once for all tests; what the bridge and the server answer is
 * read from variables that a test changes before it opens the pane. After each test the bridge is
 * installed anew, because one test removes it to act as a browser. Assertions look at the text,
 * the controls and the requests a user's action leads to.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AppVersion, UpdaterState } from "../../common/desktop-records.ts";
import page from "../../index.html?raw";
import { installDesktopBridge } from "../shell/desktop-bridge-stand-in.ts";
import { describeUpdaterState, initAboutPanel } from "./about-panel.ts";
import { initSettingsWindow, selectSettingsCategory } from "./settings-window.ts";

// The markup must be in place before the init calls, which work on the page's elements.
document.body.innerHTML = /<body[^>]*>([\s\S]*)<\/body>/.exec(page)![1]!;
initSettingsWindow();
let version: Partial<AppVersion>;
const checkForUpdates = vi.fn(async () => ({ ok: false as const, reason: "unavailable" }));
/**
 * The bridge answers with the reason for a failure, so any text here counts as one.
 */
const openLegalDocument = vi.fn(async () => "nothing opens it");
const desktop = {
  // Reads the variable when it is called, so a test can still change the version after the bridge
  // is installed.
  getAppVersion: async () => version as AppVersion,
  getUpdaterState: async () => ({ status: "unavailable" }) as UpdaterState,
  checkForUpdates,
  openLegalDocument,
};
/**
 * Installed before initAboutPanel, which looks for the bridge right away to subscribe to the
 * updater's status.
 */
let bridge = installDesktopBridge(desktop);
initAboutPanel();

let settings = { closeAction: "quit", crashReportsEnabled: false };
/**
 * Decides whether a POST of settings succeeds or is answered with status 500.
 */
let isSaving = true;
const saved: unknown[] = [];
const byId = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind;
const content = () => byId("about-content").textContent!;

beforeEach(async () => {
  // The build ID has the expected form of 32 lowercase hex digits. The digest has the right length
  // but capital letters, so the pane must leave it out.
  version = { version: "1.2.3", buildId: "a".repeat(32), sourceSha256: "B".repeat(64), hasTray: true };
  settings = { closeAction: "quit", crashReportsEnabled: false };
  saved.length = 0;
  vi.stubGlobal("fetch", async (path: string, { method = "GET", body }: RequestInit = {}) => {
    if (path === "/api/app-info") return Response.json({ name: "Plivora", version: "0.0.1" });
    if (method === "GET") return Response.json(settings);
    saved.push(JSON.parse(String(body)));
    return isSaving ? Response.json({ ok: true }) : Response.json({ error: "disk full" }, { status: 500 });
  });
});
afterEach(() => {
  isSaving = true;
  bridge.remove();
  bridge = installDesktopBridge(desktop);
});

async function open(): Promise<void> {
  selectSettingsCategory("about");
  // The reset button is in the last block of the pane, so once it exists the rest does too.
  await vi.waitFor(() => expect(byId("about-reset-all-btn")).not.toBeNull());
}

const change = (control: HTMLElement) => control.dispatchEvent(new Event("change"));

test("the pane tells which build runs, and shows a digest only when it is one", async () => {
  await open();
  expect(content()).toContain("Plivora v1.2.3");
  expect(content()).toContain("a".repeat(32));
  expect(content()).not.toContain("B".repeat(64));
});

test("what the close button does can be chosen where there is a tray, and what isn't saved is taken back", async () => {
  version.hasTray = false;
  await open();
  expect(byId("about-close-action-select")).toBeNull();
  version.hasTray = true;
  // Selecting the category again reads the version again, which is how the tray now shows up.
  selectSettingsCategory("about");
  await vi.waitFor(() => expect(byId("about-close-action-select")).not.toBeNull());

  const select = byId<HTMLSelectElement>("about-close-action-select");
  const toggle = byId<HTMLInputElement>("about-crash-reports-toggle");
  expect([select.value, toggle.checked]).toEqual(["quit", false]);
  // From here on saving is refused, and both controls must return to the stored values.
  isSaving = false;
  select.value = "tray";
  change(select);
  toggle.checked = true;
  change(toggle);
  await vi.waitFor(() => expect([select.value, toggle.checked]).toEqual(["quit", false]));
  // Each control sends only its own setting, so one can't overwrite the other.
  expect(saved).toEqual([{ closeAction: "tray" }, { crashReportsEnabled: true }]);
});

test("a check tells its outcome, and a document that can't be opened why", async () => {
  await open();
  const button = byId<HTMLButtonElement>("about-check-updates-btn");
  button.click();
  // Checked without waiting: the button is locked and the text set before the first await.
  expect([button.disabled, byId("about-update-status").textContent]).toEqual([true, "Checking…"]);
  await vi.waitFor(() => expect(button.disabled).toBe(false));
  // The outcome carries no state, so this text comes from asking the bridge for the updater's
  // state afterwards.
  expect(byId("about-update-status").textContent).toBe("The updater is not available");

  // The first button is the privacy document, by the order of the list in the panel.
  [...document.querySelectorAll<HTMLElement>(".about-buttons button")][0]!.click();
  await vi.waitFor(() => expect(document.body.textContent).toContain("nothing opens it"));
  expect(openLegalDocument).toHaveBeenCalledWith("privacy");
});

test("a browser says what needs the desktop app", async () => {
  bridge.remove();
  await open();
  // Without a bridge the version comes from the server's app info.
  expect(content()).toContain("Plivora v0.0.1");
  byId("about-check-updates-btn").click();
  expect(byId("about-update-status").textContent).toBe("Only available in the desktop app");
  byId("about-open-licenses-btn").click();
  await vi.waitFor(() => expect(document.body.textContent).toContain("Open this document in the Plivora desktop app."));
});

/**
 * Incomplete states and what is said for them. Null counts as idle, and missing progress as 0.
 */
const states: [Partial<UpdaterState> | null, string][] = [
  [null, "Not checked yet"],
  [{ status: "available", availableVersion: "2.0" }, "A new version (2.0) is available"],
  [{ status: "downloading", progress: null }, "Downloading… 0%"],
  [{ status: "error", lastError: null }, "Update failed"],
];
for (const [state, text] of states) {
  test(`the state ${JSON.stringify(state)} is told as "${text}"`, () => {
    expect(describeUpdaterState(state)).toBe(text);
  });
}

test("reset all takes back the page's own preferences and nothing else", async () => {
  // These go; the bookmarks and the history stored beside them must stay.
  const keys = ["qb_shortcut_overrides", "qv-lang", "qv-theme", "qb_view_mode", "qb_card_size"];
  for (const key of [...keys, "qv-bookmarks", "qb_history"]) localStorage.setItem(key, "[]");
  await open();
  const reset = async (answer: string) => {
    byId("about-reset-all-btn").click();
    await vi.waitFor(() => expect(document.querySelector(answer)).not.toBeNull());
    document.querySelector<HTMLElement>(answer)!.click();
  };
  await reset("#dlg-overlay:not([hidden]) .btn-cancel");
  // Wait until the first dialog is gone, or the next wait could find it and click in the wrong
  // one.
  await vi.waitFor(() => expect(document.querySelector("#dlg-overlay:not([hidden])")).toBeNull());
  expect(localStorage.getItem("qv-theme")).toBe("[]");
  const reload = vi.fn();
  // Replaced so that the reload is recorded and doesn't really take place.
  vi.stubGlobal("location", { reload });
  await reset("#dlg-overlay:not([hidden]) .btn-danger");
  await vi.waitFor(() => expect(keys.filter((key) => localStorage.getItem(key))).toEqual([]));
  expect([localStorage.getItem("qv-bookmarks"), localStorage.getItem("qb_history")]).toEqual(["[]", "[]"]);
  // The reload comes 800 ms after the confirmation, which still fits into the one second that
  // waitFor allows by default.
  await vi.waitFor(() => expect(reload).toHaveBeenCalled());
});
