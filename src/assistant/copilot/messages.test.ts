/*
 * Tests that the stored conversation is shared between windows, and which replies are put into the
 * user's language.
 */
import { expect, test, vi } from "vitest";
import { copilotReplyText } from "./replies.ts";

/** Each window has its own copy of the page's modules, and all share what is stored. */
function openWindow(): Promise<typeof import("./messages.ts")> {
  // Clearing the module cache makes the next import run the module afresh, as a newly opened
  // window would.
  vi.resetModules();
  return import("./messages.ts");
}

test("two windows keep one conversation", async () => {
  const [here, there] = [await openWindow(), await openWindow()];
  here.appendCopilotMessage("user", "Here");
  there.appendCopilotMessage("user", "There");
  // The first window writes again after the second: had it kept its own copy of the history,
  // "There" would be lost.
  here.appendCopilotMessage("user", "Here again");
  // The list is created only now, so what it shows can come only from storage.
  document.body.innerHTML = '<div id="copilot-messages"></div>';
  expect((await openWindow()).restoreMessages()).toBe(true);
  const messages = document.querySelectorAll("#copilot-messages .user");
  expect([...messages].map(({ textContent }) => textContent)).toEqual(["Here", "There", "Here again"]);
});

test("that the model's answer was no plan is said in the user's language, its own reasons as they come", () => {
  expect(copilotReplyText({ reply: "LLM 返回格式解析失败" })).toBe("I couldn't turn that into a plan.");
  expect(copilotReplyText({ reply: "这个请求我无法完成。" })).toBe("这个请求我无法完成。");
});
