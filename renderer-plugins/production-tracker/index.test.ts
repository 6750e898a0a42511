/*
 * Runs the whole tracker against a small page and a mocked api, and checks what the user sees and
 * what is stored or sent. Before each test the page, the assets and the storage are made anew and
 * the tracker is activated; after it, `deactivate` and the returned `stop` both run. Time is
 * faked, so the pauses of the code pass when a test advances the clock, and `settle` lets answers
 * that are due come in. Buttons, commands and update callbacks pile up over the tests, which is
 * why the current one is taken with `at(-1)`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { activate, deactivate } from "./index.ts";
import { type Asset, type Command, page, type ToolbarButton, type TrackerApi } from "./tracker-api.ts";

let assets: Asset[];
const stored = new Map<string, unknown>();
const readStored = vi.fn(async (key: string): Promise<unknown> => stored.get(key));
const buttons: ToolbarButton[] = [];
const commands: Command[] = [];
const tellOfUpdate: ((event: { payload?: { id?: string } | null }) => void)[] = [];
/**
 * `search` and `get` answer copies, so a status in `assets` changes through `update` alone: a new
 * one there proves that it was sent.
 */
const api = {
  models: {
    search: vi.fn(async () => ({ models: assets.map((asset) => ({ ...asset })) })),
    get: vi.fn(async (id: string) => ({ ...assets.find((asset) => asset.id === id)! })),
    update: vi.fn(async (id: string, changes: { status: number }) => {
      Object.assign(assets.find((asset) => asset.id === id)!, changes);
    }),
  },
  events: {
    subscribe: (_type, callback) => {
      tellOfUpdate.push(callback);
      return () => {};
    },
  },
  storage: { get: readStored, set: vi.fn(async (key: string, value: unknown) => stored.set(key, value)) },
  ui: {
    // `push` answers the new length, so this gives back the very object that was stored, and later
    // changes of its label can be seen here.
    addToolbarButton: (button) => buttons[buttons.push(button) - 1],
    addCommand: (command) => commands[commands.push(command) - 1],
    removeCommand: () => {},
    notify: vi.fn(),
  },
  i18n: {
    t: (key, ...values) => [key.replace("productionTracker.", ""), ...values].join(" "),
    onLangChanged: () => () => {},
  },
  _hostRequest: vi.fn(async () => ({})),
} satisfies TrackerApi;

let stop: () => Promise<void>;
beforeEach(async () => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  vi.spyOn(console, "log").mockReturnValue();
  stored.clear();
  // One asset for each case: a state with a volume, a state without one, the untried 2, and 7,
  // which is no production state.
  assets = [
    { id: "a", status: 10, volumeCm3: 100 },
    { id: "b", status: 12, volumeCm3: null },
    { id: "c", status: 2 },
    { id: "d", status: 7 },
  ];
  document.body.innerHTML = `<button id="open-slicer-btn"></button><div id="mod-3d-zone"></div><div id="card-grid">
    ${assets.map(({ id }) => `<article class="card" data-id="${id}"><div class="card-img-wrap"></div></article>`).join("")}
  </div>`;
  page.__qvAppContext = { selectedModelId: null };
  stop = await activate(api);
  await settle();
});
afterEach(async () => {
  deactivate();
  await stop();
  vi.useRealTimers();
});

const settle = () => vi.advanceTimersByTimeAsync(0);
/**
 * The id goes into the page's context as well as the event, because redrawing and the print log
 * read it from there.
 */
async function open(id: string) {
  page.__qvAppContext!.selectedModelId = id;
  document.dispatchEvent(new CustomEvent("qv:model-opened", { detail: { id } }));
  await settle();
}
function type(price: string) {
  const field = document.querySelector<HTMLInputElement>("#pt-price")!;
  field.value = price;
  field.dispatchEvent(new Event("input"));
}
const textOf = (selector: string) => document.querySelector(selector)?.textContent;
const currentChip = () => textOf(".pt-chip.on");
const clickChip = (index: number) => document.querySelectorAll<HTMLElement>(".pt-chip")[index]!.click();
const cardStates = () =>
  [...document.querySelectorAll(".card")].map(
    (card) =>
      (card.classList.contains("pt-hidden") ? "-" : "") + (card.querySelector(".card-img-wrap > *")?.textContent ?? ""),
  );

test("an asset shows its state, what it costs and what it brings", async () => {
  stored.set("price:a", 10);
  await open("a");
  expect(currentChip()).toBe("status.tried");
  // 100 cm³ make 50.22 g, which cost 3.5154 at the default 0.07. A price of 10 leaves 6.4846,
  // shown as 6.5, and the later price of 3 leaves -0.5.
  expect(textOf(".pt-row")).toBe("materialCost 50 3.5priceLabelprofitLabel¥6.5");
  type("3");
  await vi.advanceTimersByTimeAsync(400);
  expect(textOf(".pt-profit-neg")).toBe("profitLabel¥-0.5");
  expect(stored.get("price:a")).toBe(3);
  await open("b");
  expect(textOf(".pt-row")).toBe("noVolumeAnalyzedpriceLabel");
});

test("a click on a state sets it, a second one takes it back, and a refusal leaves it", async () => {
  await open("a");
  // The chips count from 0, so this is the fourth state, 12; the same chip again sends 2.
  clickChip(3);
  await settle();
  expect([assets[0]!.status, currentChip(), cardStates()[0]]).toEqual([12, "status.listed", "status.listed"]);
  clickChip(3);
  await settle();
  expect([assets[0]!.status, cardStates()[0]]).toEqual([2, ""]);
  api.models.update.mockRejectedValueOnce(new Error("Locked"));
  clickChip(1);
  await settle();
  expect(currentChip()).toBe("status.untried");
  expect(api.ui.notify).toHaveBeenLastCalledWith("statusSaveFailedPrefixLocked", "error");
});

test("whoever goes on quickly sees and changes the asset that they went to", async () => {
  await open("a");
  let answerLate = (_price: number) => {};
  // Holds back the price of `c` until `b` is open; the 99 must then go nowhere.
  readStored.mockReturnValueOnce(new Promise((resolve) => (answerLate = resolve)));
  await open("c");
  expect(document.querySelector(".pt-chip")).toBeNull();
  await open("b");
  answerLate(99);
  await settle();
  expect(currentChip()).toBe("status.listed");
  expect(document.querySelector<HTMLInputElement>("#pt-price")!.value).toBe("");
});

test("a typed price stays while the asset changes, and is kept when the user goes on at once", async () => {
  await open("a");
  document.querySelector<HTMLElement>("#pt-price")!.focus();
  type("12");
  // Four changes are few enough to be read singly after 3 seconds, and the redraw that follows
  // must leave the focused field alone.
  for (const { id } of assets) for (const tell of tellOfUpdate) tell({ payload: { id } });
  await vi.advanceTimersByTimeAsync(3000);
  expect(document.querySelector<HTMLInputElement>("#pt-price")!.value).toBe("12");
  // Neither price waits out its pause: going to `b` writes 15 for `a`, and `stop` writes 7 for
  // `b`.
  type("15");
  await open("b");
  type("7");
  await stop();
  expect(Object.fromEntries(stored)).toEqual({ "price:a": 15, "price:b": 7 });
});

test("cards bear their states, and the filter hides the others", async () => {
  // The last asset has 7, which is above the untried 2, so it gets a badge, and its name falls
  // back to untried.
  expect(cardStates()).toEqual(["status.tried", "status.listed", "", "status.untried"]);
  // Five clicks go through 10, 11, 12 and 13 and back to all; untried isn't a step of its own.
  const labels = [1, 2, 3, 4, 5].map(() => {
    buttons.at(-1)!.onClick();
    return [buttons.at(-1)!.label, cardStates().filter((state) => !state.startsWith("-")).length];
  });
  expect(labels).toEqual([
    ["🏭 status.tried", 1],
    ["🏭 status.readyToScale", 0],
    ["🏭 status.listed", 1],
    ["🏭 status.discontinued", 0],
    ["🏭 allLabel", 4],
  ]);
});

test("the changes of an import are read with one request", async () => {
  api.models.search.mockClear();
  const ids = Array.from({ length: 2000 }, (_, index) => `new ${index}`);
  assets.push(...ids.map((id) => ({ id, status: 11 })));
  for (const id of ids) tellOfUpdate.at(-1)!({ payload: { id } });
  await vi.advanceTimersByTimeAsync(3000);
  expect([api.models.search.mock.calls.length, api.models.get.mock.calls.length]).toEqual([1, 0]);
  await open("new 1999");
  expect(currentChip()).toBe("status.readyToScale");
});

test("changed assets that the list doesn't hold any more are read, too, a few at a time", async () => {
  const ids = Array.from({ length: 7 }, (_, index) => `old ${index}`);
  // The list answers nothing, so all seven changes remain: five are read in this round and two
  // after another 3 seconds.
  api.models.search.mockResolvedValueOnce({ models: [] });
  assets.push(...ids.map((id) => ({ id, status: 11 })));
  for (const id of ids) tellOfUpdate.at(-1)!({ payload: { id } });
  await vi.advanceTimersByTimeAsync(3000);
  expect(api.models.get).toHaveBeenCalledTimes(5);
  await vi.advanceTimersByTimeAsync(3000);
  expect(api.models.get.mock.calls.flat()).toEqual(ids);
  await open("old 6");
  expect(currentChip()).toBe("status.readyToScale");
});

test("opening the slicer is noted once in ten minutes for each asset", async () => {
  const slice = () => document.getElementById("open-slicer-btn")!.click();
  slice();
  expect(api._hostRequest).not.toHaveBeenCalled();
  await open("a");
  slice();
  slice();
  // One millisecond short of the pause, a click still sends nothing new.
  await vi.advanceTimersByTimeAsync(599_999);
  slice();
  expect(api._hostRequest.mock.calls).toEqual([
    ["/api/models/a/print", { method: "POST", body: JSON.stringify({ note: "autoLogNote" }) }],
  ]);
  await vi.advanceTimersByTimeAsync(1);
  slice();
  expect(api._hostRequest).toHaveBeenCalledTimes(2);
});

test("the material price is taken from the user when it is one", async () => {
  await open("a");
  const prompt = vi.fn();
  vi.stubGlobal("prompt", prompt);
  // Only the last answer is a cost above 0. Its comma is read as a decimal point, and 50.22 g then
  // cost 5.0.
  for (const answer of [null, "", "0", "-1", "much", " 0,1 "]) {
    prompt.mockReturnValueOnce(answer);
    await commands.at(-1)!.handler();
  }
  await settle();
  expect(api.ui.notify.mock.calls).toEqual([["costSetToast 0.1", "success"]]);
  expect([stored.get("costPerGram"), commands.at(-1)!.label]).toEqual([0.1, "setCostCmdLabel 0.1"]);
  expect(textOf(".pt-row")).toContain("materialCost 50 5.0");
});

test("nothing is left behind", async () => {
  await open("a");
  deactivate();
  await stop();
  // A new node in the grid would wake an observer that was still connected.
  document.getElementById("card-grid")!.append(document.createElement("i"));
  await vi.advanceTimersByTimeAsync(1000);
  expect(document.querySelector("[id^=pt-], [class*=pt-]")).toBeNull();
});
