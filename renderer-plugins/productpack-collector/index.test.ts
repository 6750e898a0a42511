import { afterEach, expect, test, vi } from "vitest";
import { createCollectorApi } from "./collector-api-stand-in.ts";
import { sanitizeLogDetails } from "./collector-log.ts";
import ProductPackCollectorPlugin from "./index.ts";
import manifest from "./manifest.json";
import { assertDefaultCollectorBoundary } from "./security-boundary.ts";

const RED = "https://mugs.example/red";

vi.spyOn(console, "log").mockImplementation(() => {});
const plugins: ProductPackCollectorPlugin[] = [];
afterEach(async () => {
  for (const plugin of plugins.splice(0)) await plugin.deactivate();
  vi.unstubAllGlobals();
});

async function start(api = createCollectorApi({ [RED]: "<h1>Red mug</h1>" })) {
  const plugin = new ProductPackCollectorPlugin();
  await plugin.activate(api);
  plugins.push(plugin);
  // Read at the time of the call, so a test sees the notices given up to then, each as its type
  // and its message.
  const notices = () => api.ui.notify.mock.calls.map(([message, type]) => `${type}: ${message}`);
  return { plugin, api, notices };
}

const EVERYWHERE = ["collectUrl", "detectSite", "normalizeRaw", "listAdapters", "describeSecurityBoundary"];
/**
 * The desktop's window has neither the tool for the current page nor a button or command.
 */
const places = [
  { place: "a paired browser", bridge: undefined, tools: ["collectCurrentPage", ...EVERYWHERE], buttons: 1 },
  { place: "the desktop's window", bridge: { browserWorkspace: {} }, tools: EVERYWHERE, buttons: 0 },
];
test.each(places)(
  "in $place there is what works there, and the end takes it away",
  async ({ bridge, tools, buttons }) => {
    // Has to come before the start, because activation reads the bridge once and keeps the answer.
    vi.stubGlobal("desktopBridge", bridge);
    const { api } = await start();
    const names = tools.map((name) => `productpack.${name}`);
    expect(api.agent.registerTool.mock.calls.map(([{ name }]) => name)).toEqual(names);
    expect(api.ui.addToolbarButton).toHaveBeenCalledTimes(buttons);
    expect(api.ui.addCommand).toHaveBeenCalledTimes(buttons);
    // Every removal fails here, and yet each name must have been tried: one refusal may not stop
    // the rest.
    api.agent.unregisterTool.mockRejectedValue(new Error("Gone"));
    await plugins.pop()!.deactivate();
    expect(api.agent.unregisterTool.mock.calls.flat()).toEqual(names);
    expect(api.ui.removeCommand).toHaveBeenCalledTimes(buttons);
  },
);

test("a plug-in that can't begin leaves nothing behind that goes on", async () => {
  const api = createCollectorApi();
  const stopTranslating = vi.fn();
  // Whoever subscribes gets this same function, so the two calls expected below mean two ended
  // subscriptions: the plug-in's own and one more that its activation sets up.
  api.i18n.onLangChanged.mockReturnValue(stopTranslating);
  api.agent.registerTool.mockRejectedValue(new Error("Invalid ToolSpec"));
  const stopWatching = vi.spyOn(globalThis, "clearInterval");
  await expect(new ProductPackCollectorPlugin().activate(api)).rejects.toThrow("Invalid ToolSpec");
  expect(stopTranslating).toHaveBeenCalledTimes(2);
  expect(stopWatching).toHaveBeenCalledOnce();
});

test("a click on a picture collects its product once, and tells what has become of it", async () => {
  const { plugin, api, notices } = await start();
  expect(await plugin.collectQuickProduct({ url: "  ", title: "Mug" })).toBeUndefined();
  // Not awaited on purpose: the address is noted before the first wait, so the next call finds it
  // taken and yields nothing, even with another title.
  const running = plugin.collectQuickProduct({ url: RED, title: "Mug" });
  expect(await plugin.collectQuickProduct({ url: RED, title: "" })).toBeUndefined();
  expect(await running).toMatchObject({ assetId: "a" });
  expect(notices()).toEqual(["info: en started Mug", "success: en collectedNotify", "success: en completed a"]);

  api.ui.notify.mockClear();
  // The same address is used again, which works only because the first run has released it. With
  // an empty title, the notice names the address instead.
  api.agent.callTool.mockRejectedValue(new Error("HTTP 409"));
  await expect(plugin.collectQuickProduct({ url: RED, title: "" })).rejects.toThrow("HTTP 409");
  expect(notices()).toEqual([`info: en started ${RED}`, "error: HTTP 409", "error: en failed HTTP 409"]);
});

test("what the log keeps holds no login, at any depth", () => {
  // Covers a number, a member inside a list and a whole record under a telling name; the plain
  // address beside them has to stay.
  const details = { ok: true, sessionId: 7, requests: [{ url: RED, Authorization: "Bearer x" }], cookies: { a: 1 } };
  expect(sanitizeLogDetails(details)).toEqual({
    ok: true,
    sessionId: "[redacted]",
    requests: [{ url: RED, Authorization: "[redacted]" }],
    cookies: "[redacted]",
  });
});

test("the manifest asks for nothing beyond the collector's boundary, and speaks both languages", () => {
  expect(assertDefaultCollectorBoundary(manifest)).toMatchObject({ ok: true });
  // The proxy permission is reported by a flag of its own and not among the forbidden names.
  const refused = { ok: false, forbiddenPresent: ["cookies", "webRequest"], networkProxyEnabled: true };
  const permissions = ["webRequest", "network:proxy", "cookies"];
  expect(assertDefaultCollectorBoundary({ permissions })).toEqual(refused);
  const { en, zh } = manifest.i18n.messages;
  // Compares the order of the keys too, so both languages must list their texts alike.
  expect(Object.keys(zh)).toEqual(Object.keys(en));
});
