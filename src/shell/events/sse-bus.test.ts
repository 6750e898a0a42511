import { expect, test, vi } from "vitest";
import { eventStream, StandInEventSource } from "./event-stream-stand-in.ts";

test("of several pages one follows the stream and tells the others; when it goes, the next one does", async () => {
  const waiting: (() => void)[] = [];
  const locks = { request: async (_name: string, use: () => void) => waiting.push(use) };
  vi.stubGlobal("EventSource", StandInEventSource);
  vi.stubGlobal("navigator", { locks });
  const openPage = async () => {
    vi.resetModules();
    const heard: string[] = [];
    const { subscribeEvents, subscribeEventStatus } = await import("./sse-bus.ts");
    subscribeEvents(({ type }) => heard.push(type));
    subscribeEventStatus((status) => heard.push(status));
    return heard;
  };
  const first = await openPage();
  waiting.shift()!();
  eventStream.open();
  const second = await openPage();
  await vi.waitFor(() => expect(second).toEqual(["connected"]));
  eventStream.send({ type: "model.updated" });
  await vi.waitFor(() => expect(second).toEqual(["connected", "model.updated"]));
  expect(first).toEqual(["connected", "model.updated"]);
  expect(StandInEventSource.connections).toHaveLength(1);

  waiting.shift()!();
  eventStream.open();
  expect(second.slice(2)).toEqual(["disconnected", "connected"]);
});
