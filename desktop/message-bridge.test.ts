import { expect, test, vi } from "vitest";
import { openTestDesktop } from "../testing/desktop.ts";

test("a page that the window was led to gets refusals, and no handler runs", async () => {
  const { context, call, show } = await openTestDesktop();
  const { messages, mt } = context;
  const handler = vi.fn(() => "answer");
  messages.onRequest("open-in-slicer", handler);
  messages.onRequest("detect-slicers", handler);
  messages.onRequest("show-relink-folder-dialog", handler);
  messages.onRequest("watch-folders-list", handler);
  messages.onMessage("start-drag-file", handler);
  messages.onSyncRequest("drag-zip-sync", handler);
  expect(await call("open-in-slicer")).toBe("answer");
  handler.mockClear();

  show("https://elsewhere.example");
  expect(await call("open-in-slicer")).toEqual({ ok: false, error: mt("ipcDenied") });
  expect(await call("detect-slicers")).toEqual([]);
  expect(await call("show-relink-folder-dialog")).toBeNull();
  expect(await call("start-drag-file")).toBeNull();
  expect(await call("drag-zip-sync")).toBeNull();
  await expect(call("watch-folders-list")).rejects.toThrow(mt("ipcDenied"));
  expect(handler).not.toHaveBeenCalled();
});
