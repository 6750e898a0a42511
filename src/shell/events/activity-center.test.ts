import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { initActivityCenter, relativeActivityTime } from "./activity-center.ts";
import { eventStream, StandInEventSource } from "./event-stream-stand-in.ts";

beforeAll(() => {
  vi.stubGlobal("EventSource", StandInEventSource);
  document.body.innerHTML = `<button id="activity-btn"><span id="activity-badge"></span></button>
    <div id="activity-dropdown" hidden><div id="activity-list"></div></div><p id="elsewhere"></p>`;
  initActivityCenter();
});
afterAll(() => vi.unstubAllGlobals());
const byId = (id: string) => document.getElementById(id)!;

test("a job is listed from its announcement to its end", () => {
  eventStream.send({ type: "job.failed", payload: { jobId: 7 } });
  expect(byId("activity-list").querySelector(".act")).toBeNull();
  eventStream.send({ type: "job.enqueued", payload: { jobId: 7, type: "analyze_asset" } });
  expect([byId("activity-badge").textContent, byId("activity-badge").hidden]).toEqual(["1", false]);
  eventStream.send({ type: "job.completed", payload: { jobId: 7, error: "<i>broken</i>" } });
  expect(byId("activity-badge").hidden).toBe(true);
  const rows = byId("activity-list").querySelectorAll(".act.error");
  expect(rows).toHaveLength(1);
  expect(rows[0]?.textContent).toContain("<i>broken</i>");
});

test("a job that has ended while nobody listened isn't shown as running any more", async () => {
  const jobs: Record<string, object> = {
    "/api/tasks/8": { status: "done", error: null },
    "/api/tasks/9": { status: "failed", error: "broken" },
    "/api/tasks/10": { status: "running", error: null },
  };
  vi.stubGlobal("fetch", async (path: string) => Response.json(jobs[path]));
  for (const jobId of [8, 9, 10]) eventStream.send({ type: "job.enqueued", payload: { jobId, type: "analyze_asset" } });
  eventStream.open();
  await vi.waitFor(() => expect(byId("activity-badge").textContent).toBe("1"));
  const rows = [...byId("activity-list").querySelectorAll(".act")].slice(0, 3);
  expect(rows.map(({ className }) => className)).toEqual(["act running", "act error", "act done"]);
});

test("the list opens on its button and closes on Escape or a click elsewhere, not on one inside", () => {
  byId("activity-btn").click();
  byId("activity-list").click();
  expect(byId("activity-dropdown").hidden).toBe(false);
  byId("elsewhere").click();
  expect(byId("activity-dropdown").hidden).toBe(true);

  byId("activity-btn").click();
  const press = new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true });
  document.body.dispatchEvent(press);
  expect([byId("activity-dropdown").hidden, press.defaultPrevented]).toEqual([true, true]);
});

test("times are rounded down", () => {
  const minutesAgo = (minutes: number) => relativeActivityTime(Date.now() - minutes * 60_000);
  expect([minutesAgo(59), minutesAgo(61)]).toEqual([expect.stringContaining("59"), expect.stringContaining("1")]);
});
