/*
 * Checks what dragging the viewer's button does in a browser and on the desktop, for a plain file
 * and for one inside an archive. Each drag sets the button up anew and sends it a made-up
 * `dragstart`, while the bridge installed at that moment decides which way is taken.
 */
import { afterEach, expect, test, vi } from "vitest";
import { standBy } from "../../shell/app-context.ts";
import { installDesktopBridge } from "../../shell/desktop-bridge-stand-in.ts";
import { el } from "../../shell/element.ts";
import { beginPreview } from "../current-preview.ts";
import { connectViewer } from "./viewer-app.ts";
import { setupViewerDragOut } from "./viewer-drag-out.ts";

/**
 * The encoded slash survives the split at slashes: the folder becomes "a b" and the local name
 * "sub/part.stl".
 */
const FILE = "/downloads/a%20b/sub%2Fpart.stl";
const PACKED = `/api/zip-entry?path=${encodeURIComponent("/lib/a b.zip::part 1.stl")}`;

// A bridge left behind would turn the browser part of the next test into a desktop one.
afterEach(() => {
  delete window.desktopBridge;
});

/** Drags the button after the file was shown; answers what the page's own drag carries, or null when it has ended. */
function drag(url: string): string | null {
  const button = el("button", { id: "ctrl-drag", hidden: true });
  document.body.replaceChildren(button);
  setupViewerDragOut(url);
  expect([button.hidden, button.draggable]).toEqual([false, true]);
  const carried = new Map<string, string>();
  // It must be cancelable, or `preventDefault` would have no effect and `defaultPrevented` would
  // stay false. The event has no `dataTransfer` of its own, so a small one that records is added.
  const event = Object.assign(new Event("dragstart", { cancelable: true }), {
    dataTransfer: { setData: (type: string, data: string) => carried.set(type, data) },
  });
  button.dispatchEvent(event);
  return event.defaultPrevented ? null : (carried.get("DownloadURL") ?? "");
}

test("the desktop drags the file itself; a browser is told under which name to download it", () => {
  const asset = { id: "a", name: "A", tags: [], files: [{ name: "Lid.stl", localName: "sub/part.stl" }] };
  connectViewer({ ...standBy, getModels: () => [asset], getCurrentModelId: () => "a" });
  beginPreview(FILE);
  expect(drag(FILE)).toBe(`application/octet-stream:Lid.stl:${location.origin}${FILE}`);
  const startDrag = vi.fn();
  installDesktopBridge({ startDrag });
  expect(drag(FILE)).toBeNull();
  expect(startDrag).toHaveBeenCalledWith("a b", "sub/part.stl");
});

test("a file inside an archive is unpacked once, for the first drag", () => {
  // Begun once for all three drags, since the unpacked path is remembered on the preview. The
  // browser's attempt leaves it null, the first desktop drag fills it, and the second uses it.
  beginPreview(PACKED);
  expect(drag(PACKED)).toBeNull(); // a browser can't
  const dragZipSync = vi.fn(() => "/tmp/part 1.stl");
  const startDragFile = vi.fn();
  // `startDrag` isn't called here, but without it the button would stay hidden and `drag` would
  // fail.
  installDesktopBridge({ startDrag: vi.fn(), dragZipSync, startDragFile });
  drag(PACKED);
  drag(PACKED);
  expect(dragZipSync.mock.calls).toEqual([["/lib/a b.zip::part 1.stl"]]);
  expect(startDragFile.mock.calls).toEqual([["/tmp/part 1.stl"]]);
});

test("a desktop that can't drag files offers no button for it", () => {
  const button = el("button", { id: "ctrl-drag", hidden: true });
  document.body.replaceChildren(button);
  installDesktopBridge();
  setupViewerDragOut(FILE);
  expect(button.hidden).toBe(true);
});
