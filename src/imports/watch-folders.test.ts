import { expect, test, vi } from "vitest";
import type { WatchFolder } from "../../common/desktop-records.ts";
import { installDesktopBridge } from "../shell/desktop-bridge-stand-in.ts";
import { openImportPage, textOf } from "./import-page-stand-in.ts";
import { initWatchFolders, openWatchFolders } from "./watch-folders.ts";

test("a folder is paused and resumed with one key after another, and the list follows the desktop", async () => {
  let folders = [
    { id: "a", displayName: "Scans", paused: false, status: "watching" },
    { id: "b", displayName: "Prints", paused: false, status: "error", lastError: "The folder is gone." },
  ] as WatchFolder[];
  const desktop = installDesktopBridge({
    listWatchFolders: async () => folders,
    async setWatchFolderPaused(id, paused) {
      const changed = { paused, status: paused ? "paused" : "watching", lastError: null } as const;
      folders = folders.map((folder) => (folder.id === id ? { ...folder, ...changed } : folder));
      desktop.send("onWatchFoldersChanged", folders);
      return null;
    },
  });
  openImportPage();
  initWatchFolders();
  await openWatchFolders();
  expect(textOf("watch-folders-list")).toContain("Needs attentionThe folder is gone.PauseRemove");

  const toggle = document.querySelector<HTMLElement>('[data-folder-id="b"] [data-action="toggle"]')!;
  toggle.focus();
  for (const label of ["Resume", "Pause"]) {
    (document.activeElement as HTMLElement).click();
    await vi.waitFor(() => expect(toggle).toHaveProperty("disabled", false));
    expect(document.activeElement?.textContent).toBe(label);
  }
  folders = [];
  desktop.send("onWatchFoldersChanged", folders);
  expect(textOf("watch-folders-list")).toContain("No watched folders yet");
  desktop.remove();
});
