import { once } from "node:events";
import { get, type IncomingMessage } from "node:http";
import type { RequestHandler } from "express";
import { expect, onTestFinished, test, vi } from "vitest";
import { openTestLibrary } from "../../../testing/library.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { createEmitEvent, createEventBus, type EmitEvent } from "../../core/event-bus.ts";
import type { listEvents } from "../../core/stored-events.ts";
import { registerEventRoutes } from "./events.ts";

type PublicEvent = ReturnType<typeof listEvents>[number];

const pass: RequestHandler = (_req, _res, next) => next();

async function startEvents() {
  const db = openTestLibrary();
  const bus = createEventBus();
  const address = await serveRoutes((app) => registerEventRoutes(app, { db, _inMemBus: bus, csrfGuard: pass }));
  return { db, address, emitEvent: createEmitEvent({ db, bus }) };
}

let clock = Date.parse("2026-01-31T08:15:02.345Z");

/** Announces events a millisecond apart. */
function emitSpaced(emitEvent: EmitEvent, names: readonly string[]) {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  for (const name of names) {
    vi.setSystemTime(++clock);
    emitEvent("model.updated", "user", "local", { id: name });
  }
}

/** Opens a stream and answers how to read from it. */
async function listen(address: string, lastEventId?: string) {
  const request = get(`${address}/api/events/stream`, {
    agent: false,
    headers: lastEventId ? { "Last-Event-ID": lastEventId } : {},
  });
  request.on("error", () => {});
  const [response] = (await once(request, "response")) as [IncomingMessage];
  response.on("error", () => {});
  let text = "";
  response.setEncoding("utf8").on("data", (chunk) => {
    text += chunk;
  });
  return {
    status: response.statusCode,
    close: () => request.destroy(),
    /** What has come, once `ending` is among it: assets' ids and comments, with the id of the last event. */
    async until(ending: string) {
      await vi.waitFor(() => expect(text).toContain(ending));
      const blocks = text.split("\n\n").filter(Boolean);
      const names = blocks.map((block) => /"payload":{"id":"([^"]+)"/.exec(block)?.[1] ?? block);
      return {
        names,
        lastEventId: text
          .match(/^id: .*$/gm)
          ?.at(-1)
          ?.slice(4),
      };
    },
  };
}

test("a stream that drops and returns gets the stored events after its last one, then the live ones", async () => {
  const { address, emitEvent } = await startEvents();
  const first = await listen(address);
  emitSpaced(emitEvent, ["seen-1", "seen-2"]);
  const seen = await first.until("seen-2");
  expect(seen.names).toEqual([":ok", "seen-1", "seen-2"]);
  first.close();

  const missed = Array.from({ length: 105 }, (_, index) => `missed-${index}`);
  emitSpaced(emitEvent, missed);
  const second = await listen(address, seen.lastEventId);
  emitSpaced(emitEvent, ["live-1"]);
  const { names } = await second.until("live-1");
  expect(names).toEqual([...missed.slice(0, 100), ":ok", "live-1"]);
});

test("50 streams may be open; the next is refused until one closes", async () => {
  const { address } = await startEvents();
  const streams = await Promise.all(Array.from({ length: 50 }, () => listen(address)));
  const refused = await fetch(`${address}/api/events/stream`);
  expect([refused.status, await refused.json()]).toEqual([429, { error: "SSE connection limit reached", limit: 50 }]);
  streams[7]!.close();
  await vi.waitFor(async () => {
    const next = await listen(address);
    expect(next.status).toBe(200);
  });
});

test("a stream that nobody reads is ended before it fills the memory", async () => {
  const { address, emitEvent } = await startEvents();
  const [unread] = (await once(get(`${address}/api/events/stream`), "response")) as [IncomingMessage];
  for (let event = 0; event < 100; event++) emitEvent("import.progress", null, null, "x".repeat(100_000));
  await expect(once(unread.resume(), "end")).rejects.toThrow("aborted");
});

test("the list has stored events only, the newest first, narrowed as asked", async () => {
  const { address, emitEvent } = await startEvents();
  emitSpaced(emitEvent, ["a-1", "a-2", "a-3"]);
  emitEvent("job.progress", { type: "agent", id: "tidier" }, null, null);
  emitEvent("import.progress", "user", "local", { done: 1 });
  emitEvent("model.created", "user", "local", { id: "quiet" }, { persist: false });
  const list = async (query = "") => {
    const { events } = (await (await fetch(`${address}/api/events${query}`)).json()) as { events: PublicEvent[] };
    return events;
  };

  const [job, newest] = await list();
  expect(job).toMatchObject({
    type: "job.progress",
    actor: { type: "agent", id: "tidier" },
    payload: {},
    data: {},
    eventVersion: 1,
    eventContract: null,
  });
  expect(newest).toMatchObject({ payload: { id: "a-3", resource: "models", assetId: "a-3" } });
  const ids = async (query: string) => (await list(query)).map(({ payload }) => (payload as { id: string }).id);
  expect(await ids("?type=model.updated")).toEqual(["a-3", "a-2", "a-1"]);
  expect(await ids(`?type=model.updated&since=${newest!.ts}`)).toEqual([]);
  expect(await ids(`?type=model.updated&beforeId=${newest!.id}`)).toEqual(["a-2", "a-1"]);
  expect(await ids("?type=model.updated&limit=-5")).toEqual(["a-3"]);
  expect(await ids("/recent?type=model.updated&limit=2")).toEqual(["a-3", "a-2"]);
});
