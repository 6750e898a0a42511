import { expect, onTestFinished, test, vi } from "vitest";
import { watchForEndedSession } from "./ended-session.ts";
import { eventStream, StandInEventSource } from "./event-stream-stand-in.ts";

test("a browser that Plivora doesn't know any more says so until it does, but not one that only waits for it", async () => {
  vi.stubGlobal("EventSource", StandInEventSource);
  const answers = [() => Promise.reject(new TypeError("refused")), () => new Response("{}", { status: 401 })];
  const ask = vi.fn(async () => answers.shift()!());
  vi.stubGlobal("fetch", ask);
  const notice = () => document.getElementById("app-toast")?.textContent;
  watchForEndedSession();
  eventStream.drop();
  await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(1));
  await new Promise((resolve) => setTimeout(resolve));
  expect(notice()).toBeUndefined();
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  eventStream.drop();
  await vi.advanceTimersByTimeAsync(0);
  expect(notice()).toContain("Open in Browser");
  await vi.advanceTimersByTimeAsync(20_000); // meanwhile the user has let it in again, in another tab
  expect(document.getElementById("app-toast")!.hidden).toBe(true);
});
