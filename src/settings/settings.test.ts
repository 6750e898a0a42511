import { beforeEach, expect, test, vi } from "vitest";
import { hasShortcutOverride } from "../shell/commands/shortcut-registry.ts";
import { installDesktopBridge } from "../shell/desktop-bridge-stand-in.ts";
import { initSettings } from "./settings.ts";
import { closeSettingsWindow, openSettingsWindow } from "./settings-window.ts";

const categories = ["agent", "appearance", "storage", "assetTypes", "shortcuts"];
document.body.innerHTML = `<button id="settings-btn"></button><div id="settings-window" hidden>
  <div role="dialog" aria-modal="true"><nav class="sw-nav">${categories
    .map((name) => `<button class="sw-nav-item" data-cat="${name}"><span>x</span></button>`)
    .join("")}</nav><h2 id="sw-content-title"></h2><button id="sw-close-btn"></button>${categories
    .map((name) => `<section class="sw-pane" data-cat="${name}"></section>`)
    .join(
      "",
    )}<section><p id="settings-current-dir"></p><input id="settings-dir-input"><button id="settings-save-path-btn"></button>
  <p id="settings-path-msg"></p></section><div id="asset-types-list"></div><div id="shortcuts-settings-list"></div></div></div>`;
const byId = (id: string) => document.getElementById(id)!;
const text = (id: string) => byId(id).textContent;
const isOpen = () => !byId("settings-window").hidden;
const select = (name: string) => document.querySelector<HTMLElement>(`[data-cat=${name}] span`)!.click();
const press = (key: string, init: KeyboardEventInit = {}) =>
  document.activeElement!.dispatchEvent(
    new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...init }),
  );

const types = [
  { type: "3d_model", extensions: ["blend", "stl"], count: 2 },
  { type: "other", extensions: [], count: 0 },
];
const answer = async (path: string, _request?: RequestInit) =>
  Response.json(path === "/api/asset-types" ? { types } : { downloadsDir: "/library" });
const ask = vi.fn(answer);
initSettings();

beforeEach(() => {
  vi.stubGlobal("fetch", ask);
  closeSettingsWindow();
  ask.mockReset().mockImplementation(answer);
});

test("the toolbar opens the first category that there is, and shows where the files lie", async () => {
  byId("settings-btn").click();
  await vi.waitFor(() => expect(isOpen()).toBe(true));
  const shown = [...document.querySelectorAll<HTMLElement>(".sw-pane:not([hidden])")].map((pane) => pane.dataset.cat);
  expect([shown, text("sw-content-title")]).toEqual([["agent"], "Agent"]);
  await vi.waitFor(() => expect(text("settings-current-dir")).toBe("Current storage directory: /library"));
});

test("a form can't be used before what is stored is there, and a late answer doesn't touch what was typed since", async () => {
  const input = byId("settings-dir-input") as HTMLInputElement;
  const isUsable = () => !input.closest("section")!.inert;
  const openWithAnswer = (answer: Promise<Response>) => {
    ask.mockImplementation(async (path) => (path === "/api/settings" ? answer : Response.json({})));
    return openSettingsWindow("shortcuts"); // the other categories are a click away
  };
  await openWithAnswer(Promise.reject(new TypeError("Failed to fetch")));
  await vi.waitFor(() => expect(text("app-toast")).toMatch(/can't be changed now \(Network error\)/));
  expect(isUsable()).toBe(false);

  let answerLate!: (response: Response) => void;
  await openWithAnswer(new Promise((done) => (answerLate = done)));
  await openWithAnswer(Promise.resolve(Response.json({ downloadsDir: "/library" })));
  await vi.waitFor(() => expect(isUsable()).toBe(true));
  input.value = "/new";
  answerLate(Response.json({ downloadsDir: "/library" }));
  await new Promise((done) => setTimeout(done));
  expect(input.value).toBe("/new");
});

test("it stays closed while the browser's page can't be hidden", async () => {
  const command = async () => ({ hidden: false }) as never;
  const desktop = installDesktopBridge({ browserWorkspace: { command, subscribe: () => () => {} } });
  await openSettingsWindow();
  desktop.remove();
  expect(isOpen()).toBe(false);
});

test("a new folder is saved for the next start, and a refused one stays in the field", async () => {
  const input = byId("settings-dir-input") as HTMLInputElement;
  const save = async (folder: string) => {
    input.value = folder;
    byId("settings-save-path-btn").click();
    await new Promise((done) => setTimeout(done));
    return [text("settings-path-msg"), byId("settings-path-msg").className];
  };
  expect(await save(" ")).toEqual(["Please enter a path", "tone-danger"]);
  expect(await save(" /new ")).toEqual(["Saved — restart to take effect", "tone-ok"]);
  expect(ask.mock.lastCall?.[1]?.body).toBe('{"downloadsDir":"/new"}');
  expect(text("settings-current-dir")).toBe("New directory: /new (takes effect after restart)");
  ask.mockResolvedValueOnce(Response.json({ error: "no" }, { status: 400 }));
  expect(await save("relative")).toEqual(["Save failed", "tone-danger"]);
  expect(input.value).toBe("relative");
});

test("asset types are read once, with what plug-ins have added since", async () => {
  const added = { pluginId: "<i>p</i>", extension: ".gem" };
  window.__qvFileTypeRegistry = new Map([[".gem", added]]);
  select("assetTypes");
  await vi.waitFor(() => expect(text("asset-types-list")).toContain(".stl"));
  select("assetTypes");
  expect(ask).toHaveBeenCalledTimes(1);
  const chips = [...document.querySelectorAll<HTMLElement>(".chip")].map((chip) => [chip.textContent, chip.className]);
  expect(chips).toEqual([
    [".blend", "chip dimmed"],
    [".stl", "chip"],
    [".gem", "chip plugin"],
  ]);
});

test("a shortcut takes the next keys, unless they are taken, or the user thinks better of it", async () => {
  await openSettingsWindow("shortcuts");
  const [, add] = document.querySelectorAll<HTMLElement>(".key"); // "Add Model", usually Ctrl+I
  const capture = (key: string, init: KeyboardEventInit = {}) => {
    add!.click();
    press("Control");
    press(key, init);
    return add!.textContent;
  };
  vi.useFakeTimers();
  expect(capture("k", { ctrlKey: true })).toBe("Already used by “Focus Search Box”");
  vi.advanceTimersByTime(2000);
  vi.useRealTimers();
  expect(add!.textContent).toBe("Ctrl+I");
  expect([capture("Escape"), isOpen()]).toEqual(["Ctrl+I", true]);

  add!.click();
  document.body.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  press("q");
  expect(hasShortcutOverride("importFile")).toBe(false);
  expect(capture("q")).toBe("Q");
  byId("shortcuts-reset-all-btn").click();
  expect(add!.textContent).toBe("Ctrl+I");
  press("Escape");
  expect(isOpen()).toBe(false);
});
