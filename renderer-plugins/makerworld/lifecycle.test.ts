/*
 * Follows the plug-in through its life in the page: its header button, the action it adds to an
 * asset, a change of language, and its end and next start. The host's mocks give the tests the
 * callbacks that the plug-in registered, and the tests call them as the program would.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createHost, startPlugin } from "./host-stand-in.ts";
import MakerWorldPlugin from "./index.ts";

beforeEach(() => {
  // The plug-in puts its button right before this one, as the first test checks.
  document.body.innerHTML = `<header id="header"><button id="settings-btn"></button></header>`;
  localStorage.clear();
});

const headerButton = () => document.getElementById("mwp-header-btn");

test("the drawer opens and closes from the header, and by itself when somebody must sign in", async () => {
  const { plugin } = await startPlugin();
  expect(headerButton()!.nextElementSibling!.id).toBe("settings-btn");
  headerButton()!.click();
  expect(plugin._panel!.hidden).toBe(false);
  headerButton()!.click();
  expect(plugin._panel!.hidden).toBe(true);
  window.dispatchEvent(new Event("mw:login-needed"));
  await vi.waitFor(() => expect(plugin._q("mwp-login-wrap")!.hidden).toBe(false));
});

test("an asset from MakerWorld can be completed from its details", async () => {
  const { plugin, host } = await startPlugin();
  const [action] = host.ui.addDetailAction.mock.lastCall!;
  const asset = { id: "a", name: "Fox", source: "makerworld", sourceUrl: "https://makerworld.com/en/models/5" };
  const others = [null, { ...asset, source: "printables" }, { ...asset, sourceUrl: "" }];
  // map takes isVisible off its action, so it must work without this.
  expect([asset, ...others].map(action.isVisible)).toEqual([true, false, false, false]);
  plugin._downloadExistingModel = vi.fn();
  const button = document.createElement("button");
  await action.onClick(asset, button);
  const download = { modelId: "a", sourceUrl: asset.sourceUrl, button };
  expect(plugin._downloadExistingModel).toHaveBeenCalledWith(download);
});

test("a new language reaches everything but the drawer that is being used", async () => {
  const { plugin, host } = await startPlugin();
  const [changeLanguage] = host.i18n.onLangChanged.mock.lastCall!;
  host.i18n.t.mockImplementation((key) => `zh ${key}`);
  await plugin._open();
  const shown = plugin._panel;
  changeLanguage();
  // An open drawer keeps its elements, though the command and the button are already translated.
  expect(plugin._panel).toBe(shown);
  expect([plugin._openCmd!.label, headerButton()!.title]).toEqual([
    "zh makerworld.cmdLabel",
    "zh makerworld.headerBtnTitle",
  ]);
  plugin._close();
  // Now that the drawer is closed, the change takes the old one out of the page.
  changeLanguage();
  expect([plugin._panel, shown!.isConnected]).toEqual([null, false]);
});

test("what was downloading at the end waits at the next start, and nothing of the plug-in is left in the page", async () => {
  const host = createHost();
  vi.spyOn(console, "warn").mockReturnValue();
  // The first tool can't be taken back; the three calls expected below show that the others are
  // still tried.
  host.agent.unregisterTool.mockRejectedValueOnce(new Error("Gone"));
  const plugin = new MakerWorldPlugin(null);
  await plugin.activate(host);
  await plugin._open();
  plugin._queue.items = [{ id: "5", status: "running", source: "update", addedAt: 1 }];
  await plugin.deactivate();
  expect([headerButton(), document.getElementById("mwp-overlay")]).toEqual([null, null]);
  expect(host.agent.unregisterTool).toHaveBeenCalledTimes(3);
  // Neither the event nor a direct call may bring the drawer back after the end.
  window.dispatchEvent(new Event("mw:login-needed"));
  await plugin._open(); // as a download does that is refused only now
  expect(plugin._panel).toBeNull();

  // This host has empty stores, so the queue has to come from outside it; the running item is back
  // as pending.
  const { plugin: next } = await startPlugin();
  expect(next._queue).toMatchObject({ items: [{ id: "5", status: "pending" }], running: false });
});
