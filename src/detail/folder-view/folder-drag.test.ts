import { afterEach, expect, test, vi } from "vitest";
import { installDesktopBridge } from "../../shell/desktop-bridge-stand-in.ts";
import { dragFolderItem } from "./folder-drag.ts";

const asset = { id: "a", name: "A", tags: [], folder: "box" };
const local = { type: "3d", url: "/downloads/box/a.stl", extension: "stl", name: "A.stl" } as const;
const items = [
  { kind: "a file", item: { ...local, file: { name: "A.stl", localName: "a.stl" } }, calls: ["box", "a.stl"] },
  {
    kind: "one in an archive",
    item: { ...local, file: { name: "", archivePath: "/x.zip::a.stl" } },
    calls: ["/x.zip::a.stl"],
  },
  { kind: "a cover", item: local, calls: [] },
];

afterEach(() => {
  delete window.desktopBridge;
});

for (const { kind, item, calls } of items) {
  test(`${kind} is dragged ${calls.length > 0 ? "by the desktop, or" : ""} as an address`, () => {
    const address = { "text/uri-list": location.origin + item.url, "text/plain": item.name };
    expect(drag(item)).toEqual(address);
    const [startDrag, dragZipSync] = [vi.fn(), vi.fn()];
    installDesktopBridge({ startDrag, dragZipSync });
    expect(drag(item)).toEqual(calls.length > 0 ? null : address);
    expect([...startDrag.mock.calls, ...dragZipSync.mock.calls].flat()).toEqual(calls);
  });
}

/** What the page's own drag carries; null when the desktop has taken over. */
function drag(item: Parameters<typeof dragFolderItem>[2]): Record<string, string> | null {
  const carried: Record<string, string> = {};
  const event = Object.assign(new Event("dragstart", { cancelable: true }), {
    dataTransfer: { setData: (type: string, data: string) => (carried[type] = data) },
  });
  dragFolderItem(event as unknown as DragEvent, asset, item);
  return event.defaultPrevented ? null : carried;
}
