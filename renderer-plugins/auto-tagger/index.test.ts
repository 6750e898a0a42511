/*
 * Runs the tagging plugin against a made-up host whose functions are mocks. Tests activate it,
 * play the host by calling the listener it subscribed, and let the fake clock run so that delayed
 * work happens. What the plugin did is then read from the recorded requests.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { activate, type TaggerApi } from "./index.ts";

const api = {
  models: { search: vi.fn(), update: vi.fn() },
  events: { subscribe: vi.fn() },
  storage: { get: vi.fn() },
  ui: { addCommand: vi.fn((command) => command), removeCommand: vi.fn(), notify: vi.fn() },
  i18n: { t: (key: string, ...values: unknown[]) => [key, ...values].join(" "), onLangChanged: () => () => {} },
  _hostRequest: vi.fn(),
} satisfies TaggerApi;

beforeEach(() => {
  vi.useFakeTimers();
  // Comes before the answers below, since it would wipe them. They are the defaults that single
  // tests override.
  vi.resetAllMocks();
  vi.spyOn(console, "log").mockReturnValue();
  api.ui.addCommand.mockImplementation((command) => command);
  api.events.subscribe.mockReturnValue(() => {});
  api.storage.get.mockResolvedValue(undefined);
  api._hostRequest.mockResolvedValue({});
});
afterEach(() => vi.useRealTimers());

const create = (...names: string[]) => {
  // Takes the listener from the latest subscription, so `activate` must have run before.
  const listener = api.events.subscribe.mock.lastCall![1];
  for (const name of names) listener({ payload: { id: `id of ${name}`, name } });
};
/**
 * Shortens each request to its tags and asset names. Cutting six characters turns "id of Wolf"
 * into "Wolf".
 */
const added = () =>
  api._hostRequest.mock.calls.map(([path, { method, body }]) => {
    const { action, ids, addTags } = JSON.parse(body);
    expect([method, path, action]).toEqual(["POST", "/api/batch", "edit"]);
    return [addTags.join(), ids.map((id: string) => id.slice(6)).join()];
  });

/**
 * "Cartoon Scatter" gets tags though neither word names an animal or a vehicle: keywords count
 * inside words too, and "TOOLBOX" shows that case doesn't matter.
 */
const names: [name: string, tags: string[]][] = [
  ["Dragon Castle Tower", ["建筑/房屋", "动物"]],
  ["Cartoon Scatter", ["动物", "交通工具"]],
  ["TOOLBOX", ["机械/工具", "功能件"]],
  ["小城堡模型", ["建筑/房屋"]],
  ["Plain", []],
];
test.each(names)("%s is tagged %j", async (name, tags) => {
  await activate(api);
  create(name);
  await vi.runAllTimersAsync();
  expect(added()).toEqual(tags.map((tag) => [tag, name]));
});

test("the assets of an import are tagged together, and a rule that fails keeps no other from its work", async () => {
  const complain = vi.spyOn(console, "error").mockReturnValue();
  const stop = await activate(api);
  // Only the first request fails. The one for the second tag must still be sent.
  api._hostRequest.mockRejectedValueOnce(new Error("Busy"));
  // An event without an asset, which must leave no trace in the requests.
  api.events.subscribe.mock.lastCall![1]({ payload: {} });
  // "Wolf" comes twice but may appear once, while "Wolf tower" fits two rules and belongs in both
  // requests.
  create("Castle", "Wolf", "Bear", "Wolf", "Wolf tower");
  await vi.runAllTimersAsync();
  expect(added()).toEqual([
    ["建筑/房屋", "Castle,Wolf tower"],
    ["动物", "Wolf,Bear,Wolf tower"],
  ]);
  expect(complain).toHaveBeenCalledExactlyOnceWith("[AutoTagger] Failed to tag model:", "Busy");
  create("Vase");
  // No timer is run after "Vase", so stopping itself has to send what still waits.
  await stop();
  expect(added().at(-1)).toEqual(["装饰/摆件", "Vase"]);
});

test("the command tags the newest assets, and those only that lack a tag", async () => {
  // Stored rules replace the built-in ones, which is why "Dragon" stays untagged here.
  api.storage.get.mockResolvedValue([{ keywords: ["Vase"], tags: ["Home", "Gift"] }]);
  await activate(api);
  const models = [
    { id: "a", name: "Vase", tags: ["Gift", "Blue"] },
    { id: "b", name: "Vase", tags: ["Gift", "Home"] },
    { id: "c", name: "Dragon" },
  ];
  api.models.search.mockResolvedValue({ models });
  await api.ui.addCommand.mock.lastCall![0].handler();
  expect(api.models.search).toHaveBeenCalledWith({ limit: 200 });
  // "a" lacks only "Home", which is added behind its own tags, and the former list goes along. "b"
  // has both tags in another order and needs no update.
  expect(api.models.update.mock.calls).toEqual([
    ["a", { tags: ["Gift", "Blue", "Home"], formerTags: ["Gift", "Blue"] }],
  ]);
  expect(api.ui.notify).toHaveBeenCalledWith("autoTagger.retaggedToast 1", "success");
});
