import type { DesktopAnswer } from "../../common/desktop-records.ts";
import { isPlainRecord } from "../../common/exact-record.ts";
import type { DesktopContext } from "../desktop-context.ts";
import type { TargetPurpose } from "../file-grants.ts";
import type { Sender } from "../toolkit/platform.ts";
import { type AssetFileContext, authorizeAssetFile } from "./asset-file.ts";
import { isInstalled, openInSlicer, SLICER_CANDIDATES } from "./slicer-programs.ts";

type Context = AssetFileContext & Pick<DesktopContext, "platform" | "messages" | "mt">;

/** Takes the library's files on into other programs: the system's own for the file, a slicer, or the file manager. */
export function setupSlicerIPC(context: Context, candidates = SLICER_CANDIDATES): void {
  const { platform, messages, mt } = context;
  const denied = (): DesktopAnswer => ({ ok: false, error: mt("targetDenied") });

  messages.onRequest("open-in-slicer", (from, target) => use(from, target, "model", platform.shell.openPath));
  messages.onRequest("detect-slicers", () => candidates.filter(isInstalled));
  messages.onRequest("open-with-slicer", async (from, request) => {
    const { slicerExe, filePath } = isPlainRecord(request) ? request : {};
    const slicer = candidates.find(({ exe }) => exe === slicerExe);
    if (!slicer || !isInstalled(slicer)) return denied();
    return use(from, filePath, "model", (path) => openInSlicer(slicer, path));
  });
  messages.onRequest("show-item-in-folder", async (from, target) => {
    const answer = await use(from, target, "show", platform.shell.reveal);
    return answer.ok ? undefined : answer;
  });

  async function use(
    from: Sender,
    target: unknown,
    purpose: TargetPurpose,
    open: (path: string) => Promise<void>,
  ): Promise<DesktopAnswer> {
    const path = await authorizeAssetFile(from, target, purpose, context);
    if (!path) return denied();
    try {
      await open(path);
      return { ok: true };
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    }
  }
}
