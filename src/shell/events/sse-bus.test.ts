import { afterEach, expect, test, vi } from "vitest";
import { eventStream, StandInEventSource } from "./event-stream-stand-in.ts";

vi.stubGlobal("EventSource", StandInEventSource);
const connections = StandInEventSource.connections;
const openConnections = () => connections.filter(({ isClosed }) => !isClosed).length;
afterEach(() => void connections.splice(0));

test("of several pages one follows the stream and tells the others; when it goes or is frozen, the next one does", async () => {
  const locks = createLocks();
  const first = await openPage({ locks });
  await vi.waitFor(() => expect(openConnections()).toBe(1));
  eventStream.open();
  const second = await openPage({ locks });
  await vi.waitFor(() => expect(second.heard).toEqual(["connected"]));
  eventStream.send({ type: "model.updated" });
  await vi.waitFor(() => expect(second.heard).toEqual(["connected", "model.updated"]));
  expect(first.heard).toEqual(["connected", "model.updated"]);
  expect(connections).toHaveLength(1);

  first.document.dispatchEvent(new Event("freeze"));
  await vi.waitFor(() => expect(connections).toHaveLength(2));
  expect(openConnections()).toBe(1);
  eventStream.open();
  expect(second.heard.slice(-2)).toEqual(["disconnected", "connected"]); // what came between is missed

  first.document.dispatchEvent(new Event("resume"));
  first.document.dispatchEvent(new Event("freeze"));
  const third = await openPage({ locks });
  second.document.dispatchEvent(new Event("freeze"));
  await vi.waitFor(() => expect(connections).toHaveLength(3)); // that of the third one: the first sleeps again
  eventStream.send({ type: "model.deleted" });
  expect(third.heard.at(-1)).toBe("model.deleted");
});

test("without locks a page has a connection only while it can be seen, and knows that it has missed something", async () => {
  const { document, heard } = await openPage({});
  const show = (isShown: boolean) => {
    Object.assign(document, { hidden: !isShown });
    document.dispatchEvent(new Event("visibilitychange"));
  };
  eventStream.open();
  show(false);
  expect(openConnections()).toBe(0);
  show(true);
  eventStream.open();
  expect(openConnections()).toBe(1);
  expect(heard).toEqual(["connected", "disconnected", "connected"]);
});

/** Each page has its own copy of the module, and its own document. */
async function openPage(navigator: { locks?: ReturnType<typeof createLocks> }) {
  const document = Object.assign(new EventTarget(), { hidden: false });
  vi.stubGlobal("document", document);
  vi.stubGlobal("navigator", navigator);
  vi.resetModules();
  const heard: string[] = [];
  const { subscribeEvents, subscribeEventStatus } = await import("./sse-bus.ts");
  subscribeEvents(({ type }) => heard.push(type));
  subscribeEventStatus((status) => heard.push(status));
  return { document, heard };
}

/** One lock, which goes to those who wait for it in their order. */
function createLocks() {
  let last: Promise<unknown> = Promise.resolve();
  return {
    request(_name: string, { signal }: { signal: AbortSignal }, use: () => Promise<void>) {
      const turn = last.then(() => (signal.aborted ? Promise.reject(signal.reason) : use()));
      last = turn.catch(() => {});
      return turn;
    },
  };
}
