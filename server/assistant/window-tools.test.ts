import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { completionGuard } from "../plugins/completion-guard.ts";
import { callInWindow } from "./window-tools.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a tool that gives no answer in ten seconds has failed, and a late answer changes nothing", async () => {
  const send = vi.fn();
  const page = { mainFrame: {}, send };
  const call = { callId: "call", toolName: "tidier:sort", args: { by: "name" }, verify: () => true };
  const outcome = callInWindow(() => ({ page }), call).catch((error) => error);
  expect(send.mock.calls).toEqual([
    [
      "invoke-plugin-tool",
      { callId: "call", toolName: "tidier:sort", args: { by: "name" }, nonce: expect.any(String) },
    ],
  ]);
  vi.advanceTimersByTime(10_000);
  expect(await outcome).toMatchObject({ statusCode: 504, message: 'Tool "tidier:sort" timed out after 10 s' });
  const { nonce } = send.mock.calls[0]![1];
  expect(completionGuard.consume({ page, frame: page.mainFrame }, { callId: "call", nonce })).toBe(false);
});
