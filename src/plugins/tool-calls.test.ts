import { beforeEach, expect, test, vi } from "vitest";
import { installDesktopBridge } from "../shell/desktop-bridge-stand-in.ts";
import { createPageRegistries } from "./page-registries.ts";
import { answerToolCalls } from "./tool-calls.ts";

const postPluginToolResult = vi.fn();
const { send } = installDesktopBridge({ postPluginToolResult });
createPageRegistries();
answerToolCalls();
beforeEach(() => postPluginToolResult.mockReset().mockResolvedValue({ ok: true }));

/** Has the tool called, and gives what the desktop got: each time a result and an error. */
async function callTool(handler?: (args: unknown) => unknown, answerCount = 1) {
  // Without a handler given, the name is then surely unknown, whatever an earlier call had
  // registered.
  window.__qvToolHandlers!.clear();
  if (handler) window.__qvToolHandlers!.set("tidier:sort", handler);
  send("onInvokePluginTool", { callId: "1", toolName: "tidier:sort", args: "names", nonce: "n" });
  // An answer that isn't taken is followed by another, so such tests wait for two.
  await vi.waitFor(() => expect(postPluginToolResult).toHaveBeenCalledTimes(answerCount));
  // Leaves out the call's id and the nonce, which stand first and last in each post.
  return postPluginToolResult.mock.calls.map(([, result, error]) => [result, error]);
}

test("a tool answers the assistant, or says what went wrong", async () => {
  expect(await callTool((args) => [args])).toEqual([[["names"], null]]);
  expect(postPluginToolResult).toHaveBeenCalledWith("1", ["names"], null, "n");
  // Forgets the posts so far, as callTool counts from zero, but still answers with ok.
  postPluginToolResult.mockClear();
  const failure = Object.assign(new Error("Not now."), { code: "BUSY", statusCode: 409 });
  expect(await callTool(() => Promise.reject(failure))).toEqual([
    [null, { message: "Not now.", code: "BUSY", statusCode: 409 }],
  ]);
  postPluginToolResult.mockClear();
  expect(await callTool()).toEqual([
    [null, { message: "Tool not found: tidier:sort", code: "PLUGIN_TOOL_NOT_FOUND", statusCode: 404 }],
  ]);
});

test("what the desktop doesn't take is followed by a plain reason, so that nobody waits in vain", async () => {
  // Only the first post is refused; the second gets the usual ok.
  postPluginToolResult.mockResolvedValueOnce({ ok: false });
  expect((await callTool(() => "x".repeat(300_000), 2))[1]).toEqual([null, "The tool's result is too large."]);
  postPluginToolResult.mockClear().mockRejectedValueOnce(new Error("Not to be sent."));
  const failure = () => Promise.reject(new Error("long ".repeat(1000)));
  // The message of 5000 characters is cut to 2000, which is "long " 400 times.
  expect((await callTool(failure, 2))[1]).toEqual([null, "long ".repeat(400)]);
});
