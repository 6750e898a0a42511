import { join } from "node:path";
import { createWatchFolderService } from "../../server/imports/watch/watch-folder-service.ts";
import type { DesktopContext } from "../desktop-context.ts";
import { importWatchedBatch } from "./watched-batch.ts";

type Context = Pick<
  DesktopContext,
  "platform" | "messages" | "folders" | "mainWindow" | "isTrustedAppRenderer" | "mt" | "localApiJson"
>;

/**
 * Lets the page choose the folders whose new files are imported by themselves. Answers how to begin to watch them, which
 * needs the server. The page never learns where they lie.
 */
export function setupWatchFolderIPC(context: Context): () => void {
  const { platform, messages, folders, mainWindow, isTrustedAppRenderer, mt, localApiJson } = context;
  const service = createWatchFolderService({
    statePath: join(folders.data, "watch-folders.json"),
    libraryFolders: [folders.downloads, folders.covers, folders.images],
    onBatch: (batch) => importWatchedBatch(batch, { localApiJson, folders }),
    onStateChange: emitWatchFoldersChanged,
  });
  platform.app.on("before-quit", service.stop);

  messages.onRequest("watch-folders-list", service.list);
  messages.onRequest("watch-folder-add", async (from) => {
    const [chosen] = await platform.dialogs.open(mainWindow(), {
      title: mt("dialogChooseImportFolder"),
      pick: "folder",
    });
    if (!chosen || !isTrustedAppRenderer(from)) return null;
    return withList(await service.add(chosen));
  });
  messages.onRequest("watch-folder-pause", (_from, id, paused) =>
    withList(service.setPaused(String(id), Boolean(paused))),
  );
  messages.onRequest("watch-folder-remove", (_from, id) => withList({ removed: service.remove(String(id)) }));
  return service.start;

  /** Sends the list even when nothing has changed: then the page has asked because its own is out of date. */
  function withList<Answer>(answer: Answer): Answer {
    emitWatchFoldersChanged();
    return answer;
  }

  function emitWatchFoldersChanged(): void {
    mainWindow()?.page.send("watch-folders-changed", service.list());
  }
}
