import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { eventStream, StandInEventSource } from "../../shell/events/event-stream-stand-in.ts";
import { followImportJob } from "./import-job.ts";

const MINUTE_MS = 60_000;
const answer = vi.fn<() => Promise<Response>>();

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("EventSource", StandInEventSource);
  vi.stubGlobal("fetch", answer);
});
afterEach(() => {
  vi.useRealTimers();
  answer.mockReset();
});

test("a job is followed for hours, through lost connections, until the server says that it has ended", async () => {
  answer.mockImplementation(async () => Response.json({ status: "running" }));
  const progress = vi.fn();
  const ended = vi.fn();
  void followImportJob("j1", progress).then(ended);
  await vi.advanceTimersByTimeAsync(90 * MINUTE_MS);
  answer.mockRejectedValue(new TypeError("Failed to fetch"));
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  eventStream.send({ type: "import.progress", payload: { jobId: "other", done: 9 } });
  eventStream.send({ type: "import.progress", payload: { jobId: "j1", done: 3 } });
  expect(progress.mock.calls).toEqual([[{ jobId: "j1", done: 3 }]]);
  expect(ended).not.toHaveBeenCalled();

  answer.mockImplementation(async () => Response.json({ status: "done", imported: 4 }));
  eventStream.send({ type: "import.complete", payload: { jobId: "j1" } });
  await vi.advanceTimersByTimeAsync(0);
  expect(ended).toHaveBeenCalledWith({ status: "done", imported: 4 });
  answer.mockClear();
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect(answer).not.toHaveBeenCalled();
});

test("a failed job tells why and what it did, a forgotten one has failed", async () => {
  const job = { status: "failed", error: "disk full", imported: 2 };
  answer.mockImplementation(async () => Response.json(job));
  await expect(followImportJob("j1")).rejects.toMatchObject({ message: "disk full", job });
  answer.mockImplementation(async () => Response.json({ error: "Job not found" }, { status: 404 }));
  await expect(followImportJob("j1")).rejects.toThrow("Import failed");
});
