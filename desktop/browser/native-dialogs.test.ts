import { expect, test, vi } from "vitest";
import { createRecordedPlatform } from "../toolkit/recorded/recorded-platform.ts";
import type { BrowserWorkspace } from "./browser-workspace.ts";
import { hideTabsUnderDialogs } from "./native-dialogs.ts";

test("tabs make room for every dialog, picker and menu, and come back even when one can't be shown", async () => {
  const nativeDialog = vi.fn();
  const { platform: toolkit, answers, page } = createRecordedPlatform();
  const { dialogs, popupMenu } = hideTabsUnderDialogs(toolkit, () => ({ nativeDialog }) as unknown as BrowserWorkspace);
  const box = { type: "info", title: "", message: "", buttons: ["OK"], defaultId: 0, cancelId: 0 } as const;
  answers.open = () => {
    expect(nativeDialog.mock.calls.at(-1)).toEqual([true]);
    throw new Error("no zenity");
  };
  await dialogs.message(null, box);
  await dialogs.error("", "");
  await popupMenu(page, []);
  await expect(dialogs.open(null, { title: "", pick: "folder" })).rejects.toThrow("no zenity");
  expect(nativeDialog.mock.calls.flat()).toEqual([true, false, true, false, true, false, true, false]);
});
