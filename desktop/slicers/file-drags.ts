import type { DesktopContext } from "../desktop-context.ts";
import type { Sender } from "../toolkit/platform.ts";
import { extractArchiveMember } from "./archive-member.ts";
import { findDownload } from "./asset-file.ts";

/** One pixel that nobody sees: the page shows what is dragged. */
const DRAG_ICON = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAAC0lEQVR42mNgAAIAAAUAAen63NgAAAAASUVORK5CYII=",
  "base64",
);

/** Lets files be dragged out of the window, onto a slicer or into a folder, where the toolkit can do that. */
export function setupFileDrags({
  platform: { startDrag },
  messages,
  grants,
  folders,
}: Pick<DesktopContext, "platform" | "messages" | "grants" | "folders">): void {
  if (!startDrag) return;

  messages.onMessage("ondragstart", async (from, target) => {
    const path = findDownload(target, folders);
    if (path) await drag(from, path, { mayAsk: false });
    else console.warn("[Drag] rejected path outside downloads:", target);
  });
  messages.onMessage("start-drag-file", (from, path) => drag(from, path, { mayAsk: true }));
  messages.onSyncRequest("drag-zip-sync", async (from, address) => {
    try {
      const path = await extractArchiveMember(from, String(address), { grants, folders });
      return path && (await drag(from, path, { mayAsk: false }));
    } catch (error) {
      console.warn("[DragZipSync]", (error as Error).message);
      return null;
    }
  });

  async function drag(from: Sender, target: unknown, { mayAsk }: { mayAsk: boolean }): Promise<string | null> {
    const path = await grants.authorizeDesktopTarget(from, target, "file", "drag", mayAsk);
    if (path) startDrag!(from.page, path, DRAG_ICON);
    return path;
  }
}
