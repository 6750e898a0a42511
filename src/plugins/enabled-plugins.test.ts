import { beforeEach, expect, test, vi } from "vitest";
import { loadEnabledPlugins } from "./enabled-plugins.ts";
import type { PluginManager } from "./plugin-manager.ts";

let listed: object[] = [];
/** How often the server can't be told of a plug-in's state. */
let deafness = 0;
const reports: unknown[] = [];
vi.stubGlobal("fetch", async (path: string, { body }: RequestInit = {}) => {
  if (path === "/api/plugins") return Response.json({ plugins: listed });
  reports.push([path.split("/")[3], JSON.parse(String(body))]);
  return Response.json({}, { status: deafness-- > 0 ? 500 : 200 });
});

const failures = new Map<string, Error>();
const loadPlugin = vi.fn(async ({ id }: { id: string }) => {
  const failure = failures.get(id);
  if (failure) throw failure;
});
const start = () => loadEnabledPlugins({ loadPlugin } as unknown as PluginManager);
const plugin = (id: string, ...needed: string[]) => {
  return { id, dependencies: Object.fromEntries(needed.map((name) => [name, "1.0.0"])) };
};
const active = { state: "active", lastError: null, crashCount: 0 };

beforeEach(() => {
  vi.spyOn(console, "warn").mockReturnValue();
  loadPlugin.mockClear();
  failures.clear();
  reports.length = 0;
});

test("plug-ins start after those that they need, also when these need them", async () => {
  listed = [plugin("a", "c"), plugin("b", "a", "gone"), plugin("c", "d"), plugin("d", "c"), plugin("e")];
  expect(await start()).toBe(5);
  expect(loadPlugin.mock.calls.map(([{ id }]) => id)).toEqual(["d", "c", "a", "b", "e"]);
});

test("only a plug-in that could run and didn't has failed", async () => {
  listed = [
    { ...plugin("broken"), crashCount: 1 },
    { ...plugin("changed"), signatureStatus: "invalid", signatureError: "One byte differs.", crashCount: 1 },
    { ...plugin("off"), enabled: false },
    plugin("unwanted"),
    plugin("works"),
    plugin("needy", "unwanted"),
  ];
  failures.set("broken", new Error("Oops."));
  failures.set("unwanted", Object.assign(new Error(), { code: "PLUGIN_RUNTIME_ADMISSION_DENIED" }));
  expect(await start()).toBe(1);
  expect(loadPlugin.mock.calls.map(([{ id }]) => id)).toEqual(["broken", "unwanted", "works"]);
  expect(reports).toEqual([
    ["broken", { state: "error", lastError: "Oops.", crashCount: 2 }],
    ["changed", { state: "error", lastError: "One byte differs.", crashCount: 1 }],
    ["works", active],
  ]);
});

test("a state that the server can't be told is told twice more, and then noted", async () => {
  vi.useFakeTimers();
  window.__qvPluginStateSyncFailures = new Set();
  const heard: unknown[] = [];
  document.addEventListener("qv:plugin-state-sync", (event) => heard.push((event as CustomEvent).detail));
  listed = [plugin("a")];
  for (const [times, isNoted] of [
    [2, false],
    [3, true],
    [0, false],
  ] as const) {
    deafness = times;
    await start();
    await vi.runAllTimersAsync();
    expect(window.__qvPluginStateSyncFailures.has("a")).toBe(isNoted);
  }
  expect(reports).toEqual(Array(7).fill(["a", active]));
  expect(heard).toEqual([
    { pluginId: "a", degraded: true },
    { pluginId: "a", degraded: false },
  ]);
  vi.useRealTimers();
});
