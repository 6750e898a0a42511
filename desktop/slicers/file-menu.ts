import { isPlainRecord } from "../../common/exact-record.ts";
import type { DesktopContext } from "../desktop-context.ts";
import type { TargetPurpose } from "../file-grants.ts";
import type { MenuItem, Sender } from "../toolkit/platform.ts";
import { extractArchiveMember } from "./archive-member.ts";
import { findDownload } from "./asset-file.ts";

type Context = Pick<DesktopContext, "platform" | "messages" | "grants" | "folders" | "isTrustedAppRenderer" | "mt">;

const OPENS_IN_SLICER = /\.(stl|3mf|obj|ply|gltf|glb)$/i;

/** The native menu of a file: of one of the library's own, or of one inside an archive, which is unpacked for it. */
export function setupFileMenu({ platform, messages, grants, folders, isTrustedAppRenderer, mt }: Context): void {
  const { shell } = platform;

  messages.onRequest("popup-file-menu", async (from, row) => {
    const { archivePath, is3mf, modelId } = isPlainRecord(row) ? row : {};
    const path = findDownload(row, folders) ?? (await extract(from, archivePath));
    const file = path && (await grants.authorizeDesktopTarget(from, path, "file", "show", false));
    const items: MenuItem[] = file ? fileItems(from, file) : [];
    if (is3mf && items.length > 0) items.push("separator");
    if (is3mf) items.push({ label: mt("ctxSplit3mf"), click: () => askToSplit(from, modelId) });
    if (items.length > 0) platform.popupMenu(from.page, items);
  });

  function fileItems(from: Sender, file: string): MenuItem[] {
    const item = (label: string, purpose: TargetPurpose, use: (path: string) => Promise<void>) => ({
      label: mt(label),
      click: async () => {
        // The menu may have been open for long.
        const path = await grants.authorizeDesktopTarget(from, file, "file", purpose, false);
        if (path) await use(path);
      },
    });
    return [
      ...(OPENS_IN_SLICER.test(file) ? [item("ctxOpenInSlicer", "model", shell.openPath)] : []),
      item("ctxShowInExplorer", "show", shell.reveal),
    ];
  }

  async function extract(from: Sender, address: unknown): Promise<string | null> {
    if (typeof address !== "string") return null;
    try {
      return await extractArchiveMember(from, address, { grants, folders });
    } catch (error) {
      console.warn("[PopupMenu] extract failed:", (error as Error).message);
      return null;
    }
  }

  function askToSplit({ page, frame }: Sender, modelId: unknown): void {
    if (isTrustedAppRenderer({ page, frame })) page.send("trigger-split-3mf", modelId);
  }
}
