import { expect, onTestFinished, test, vi } from "vitest";
import { openTestLibrary } from "../../testing/library.ts";
import { createEmitEvent, createEventBus } from "./event-bus.ts";
import type { EventEnvelope } from "./event-envelope.ts";
import { listEvents } from "./stored-events.ts";

test("subscribers of everything hear an event first, then those of its type, also when it can't be stored", () => {
  const db = openTestLibrary();
  const bus = createEventBus();
  const emitEvent = createEmitEvent({ db, bus });
  const heard: string[] = [];
  const forget = (event: EventEnvelope) => heard.push(`forgotten ${event.type}`);
  bus.subscribe("model.created", () => heard.push("by type"));
  bus.subscribe("*", () => heard.push("all"));
  bus.subscribe("*", forget);
  bus.unsubscribe("*", forget);
  db.close();
  emitEvent("model.created", "user", "local", { id: "a" });
  emitEvent("model.deleted", "user", "local", { id: "a" });
  expect(heard).toEqual(["all", "by type", "all"]);
});

test("events that were stored while the clock was ahead don't pass for newer than what happens after the next start", () => {
  const db = openTestLibrary();
  onTestFinished(() => void db.close());
  db.exec(`
    INSERT INTO events (ts, type)
    VALUES ('2020-01-01T00:00:00.000Z', 'model.updated'), ('2999-01-01T00:00:00.000Z', 'model.created')
  `);
  createEmitEvent({ db, bus: createEventBus() })("model.deleted");
  const types = listEvents(db, { limit: 3 }).map(({ type }) => type);
  expect(types).toEqual(["model.deleted", "model.created", "model.updated"]);
});

test("a start with a clock that is years behind leaves all events their times", () => {
  const db = openTestLibrary();
  onTestFinished(() => void db.close());
  const times = ["2998-01-01T00:00:00.000Z", "2999-01-01T00:00:00.000Z"];
  for (const ts of times) db.prepare("INSERT INTO events (ts, type) VALUES (?, 'model.created')").run(ts);
  createEmitEvent({ db, bus: createEventBus() });
  expect(db.prepare("SELECT ts FROM events ORDER BY id").pluck().all()).toEqual(times);
});

test("every 200th stored event cuts the table to its 5000 newest", () => {
  const db = openTestLibrary();
  onTestFinished(() => void db.close());
  const count = () => db.prepare("SELECT count(*) FROM events").pluck().get();
  const oldest = () => db.prepare("SELECT min(ts) FROM events").pluck().get();
  db.exec(`
    WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < 6000)
    INSERT INTO events (ts, type) SELECT printf('2020-01-01T00:00:00.%04dZ', n), 'system.reconcile' FROM number
  `);
  const emitEvent = createEmitEvent({ db, bus: createEventBus() });
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const emit = () => {
    vi.setSystemTime(Date.now() + 1);
    emitEvent("job.progress");
  };
  for (let event = 1; event < 200; event++) emit();
  expect(count()).toBe(6199);
  emit();
  expect(count()).toBe(5000);
  expect(oldest()).toBe("2020-01-01T00:00:00.1201Z");
});
