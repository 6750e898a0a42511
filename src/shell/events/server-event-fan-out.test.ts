import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { eventStream, StandInEventSource } from "./event-stream-stand-in.ts";
import { followServerEvents } from "./server-event-fan-out.ts";
import { subscribeEvents } from "./sse-bus.ts";

const fetchModels = vi.fn(async () => {});
const passedOn: string[] = [];

beforeAll(() => {
  vi.useFakeTimers();
  vi.stubGlobal("EventSource", StandInEventSource);
  for (const name of ["sse:model", "sse:workflow", "sse:agent"]) {
    document.addEventListener(name, () => passedOn.push(name));
  }
  subscribeEvents(() => {
    throw new Error("a subscriber that fails");
  });
  followServerEvents({ fetchModels }, Promise.resolve());
  eventStream.open();
});
beforeEach(() => {
  vi.runOnlyPendingTimers();
  fetchModels.mockClear();
  passedOn.length = 0;
});
afterAll(() => vi.useRealTimers());

test("a burst of changes fetches the library once, 300 ms after the last", () => {
  for (let count = 0; count < 10; count++) {
    eventStream.send({ type: "model.updated" });
    vi.advanceTimersByTime(100);
  }
  expect(fetchModels).not.toHaveBeenCalled();
  vi.advanceTimersByTime(200);
  expect(fetchModels).toHaveBeenCalledTimes(1);
  expect(passedOn).toHaveLength(10);
});

const events = [
  { type: "model.batch_moved", passes: ["sse:model"], fetches: 1 },
  { type: "asset.product.imported", passes: ["sse:model"], fetches: 1 },
  { type: "model.file_added", passes: [], fetches: 1 },
  { type: "collection.deleted", passes: [], fetches: 1 },
  { type: "agent.suggestion", passes: ["sse:agent"], fetches: 0 },
  { type: "agent.action_undone", passes: ["sse:agent"], fetches: 1 },
  { type: "agent.tool_called", toolName: "asset.inbox.ignore", passes: ["sse:agent"], fetches: 1 },
  { type: "agent.tool_called", toolName: "asset.relations.list", passes: ["sse:agent"], fetches: 0 },
  { type: "workflow.step_done", passes: ["sse:workflow"], fetches: 0 },
];
for (const { type, toolName = "", passes, fetches } of events) {
  test(`${type} ${toolName} passes on ${passes.join() || "nothing"} and fetches ${fetches} times`, () => {
    eventStream.send({ type, payload: { toolName } });
    vi.advanceTimersByTime(300);
    expect(passedOn).toEqual(passes);
    expect(fetchModels).toHaveBeenCalledTimes(fetches);
  });
}

test("comments and unreadable messages are ignored", () => {
  for (const data of [":heartbeat", "", "{", "null"]) eventStream.sendRaw(data);
  expect(passedOn).toEqual([]);
});

test("the library is read again once the stream stands, but never in place of the first read", async () => {
  const readAgain = vi.fn(async () => {});
  let endFirstRead = () => {};
  followServerEvents({ fetchModels: readAgain }, new Promise((end) => (endFirstRead = end)));
  eventStream.open();
  await vi.advanceTimersByTimeAsync(5000);
  expect(readAgain).not.toHaveBeenCalled();
  endFirstRead();
  await vi.advanceTimersByTimeAsync(300);
  expect(readAgain).toHaveBeenCalledTimes(1);
});

test("a dropped stream is opened again after 5 s, once, and the library is fetched again", async () => {
  const before = StandInEventSource.connections.length;
  const dropped = StandInEventSource.connections.at(-1);
  eventStream.drop();
  eventStream.drop();
  expect(dropped?.isClosed).toBe(true);
  vi.advanceTimersByTime(4999);
  expect(StandInEventSource.connections).toHaveLength(before);
  vi.advanceTimersByTime(5001);
  expect(StandInEventSource.connections).toHaveLength(before + 1);
  expect(fetchModels).not.toHaveBeenCalled();
  eventStream.open();
  await vi.advanceTimersByTimeAsync(300);
  expect(fetchModels).toHaveBeenCalledTimes(1);
});
