/*
 * Clicks the tray's diagnostics entries by their labels and reads the text of the box each click
 * leaves behind. One tray serves the whole test, while the workspace behind it changes from
 * willing to unwilling to absent.
 */
import { expect, test } from "vitest";
import { openTestDesktop } from "../testing/desktop.ts";
import type { BrowserWorkspace } from "./browser/browser-workspace.ts";
import type { TrayMenuItem } from "./toolkit/platform.ts";
import { createTray } from "./tray.ts";

test("the tray says whether a web download is recorded, and shows what was", async () => {
  const { context, record } = await openTestDesktop();
  let canStart = true;
  let workspace: object | null = {
    startDownloadDiagnostics: () => canStart,
    downloadDiagnosticsSnapshot: () => ({ status: "NOT_STARTED" }),
  };
  const nothing = () => {};
  createTray(context, {
    // A function, so setting the variable to null later reaches the tray that already exists.
    workspace: () => workspace as BrowserWorkspace | null,
    desktopBrowserAction: nothing,
    checkForUpdates: nothing,
    quit: nothing,
  });
  const press = (label: string) => {
    const items = record.trays[0]!.menu.flatMap((item: TrayMenuItem) =>
      typeof item === "object" && "submenu" in item ? item.submenu : [],
    );
    const item = items.find((item) => typeof item === "object" && item.label === label) as { click(): void };
    item.click();
    // The recorded dialog stores its box before its first await, so the box is there as soon as
    // click returns.
    const { message, detail } = record.messages.at(-1)!;
    return `${message}\n${detail}`;
  };
  const start = "Record current Thingiverse page (5 minutes)";
  const view = "View diagnostic results";
  expect(press(start)).toMatch(/^Recording started\./);
  canStart = false;
  expect(press(start)).toMatch(/^Recording did not start\./);
  // The leading line break pins the text to the start of the detail, below the message.
  expect(press(view)).toContain("\ncapture=NONE state=NOT_STARTED");
  workspace = null;
  expect(press(start)).toMatch(/^Recording did not start\./);
  expect(press(view)).toContain("\nRecording did not start.");
});
