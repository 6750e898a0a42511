/*
 * Checks the library store through its public methods and its events: which event a change sends
 * out, what reaches the storage, and where the activity list ends. Each test makes its own store,
 * so no listener or entry carries over.
 */
import { expect, test, vi } from "vitest";
import { type ActivityEntry, LibraryStore, type StoreEvents } from "./store.ts";

test("changing the view mode stores it, keeps the page and announces only the view", () => {
  const store = new LibraryStore();
  store.setFilter({ page: 4 });
  const announced = vi.fn();
  const names: (keyof StoreEvents)[] = ["view:changed", "filters:changed"];
  for (const name of names) store.on(name, () => announced(name));
  store.setView({ mode: "list" });
  expect(localStorage.getItem("qb_view_mode")).toBe("list");
  expect(store.filters).toMatchObject({ viewMode: "list", page: 4 });
  // Comparing the whole list of calls also proves that filters:changed stayed silent, although the
  // filters were replaced.
  expect(announced.mock.calls).toEqual([["view:changed"]]);
});

test("the newest 50 activities are kept, and only a known one can change", () => {
  const store = new LibraryStore();
  const entry = (id: string): ActivityEntry => ({ id, type: "job", label: id, status: "running", startedAt: 0 });
  for (let number = 1; number <= 51; number++) store.addActivity(entry(`job-${number}`));
  expect([store.agentActivities.length, store.agentActivities[0]?.id]).toEqual([50, "job-51"]);
  const changed = vi.fn();
  const stop = store.on("activity:changed", changed);
  // With 51 entries added, job-1 was pushed out, so this finds nothing to change.
  store.updateActivity("job-1", { status: "done" });
  expect(changed).not.toHaveBeenCalled();
  store.updateActivity("job-51", { status: "done" });
  stop();
  // job-50 is still in the list; only the stopped listener keeps the count at one.
  store.updateActivity("job-50", { status: "done" });
  expect(changed).toHaveBeenCalledTimes(1);
});
