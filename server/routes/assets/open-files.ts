import { statSync } from "node:fs";
import type { Express } from "express";
import { openWithSystem, showInFileManager } from "../../core/outside-programs.ts";
import { findOwnFile } from "../../files/asset-files.ts";
import { containedPath } from "../../files/contained-path.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";
import { queryText } from "../query-values.ts";

type Context = Pick<RouteContext, "DIRS" | "localOnly" | "csrfGuard">;

const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;

/** Opens files and folders of the library in the user's own programs. */
export function registerOpenFileRoutes(app: Express, { DIRS, localOnly, csrfGuard }: Context): void {
  app.post("/api/open-file", localOnly, csrfGuard, async ({ body }, res) => {
    const folder = bodyText(body, "folder");
    const localName = bodyText(body, "localName");
    if (!localName) {
      res.status(400).json({ error: "localName required" });
      return;
    }
    if (!pathInDownloads(folder, localName)) {
      res.status(400).json({ error: "Invalid path" });
      return;
    }
    const path = findOwnFile(DIRS, { folder }, { localName, downloaded: true });
    if (!path) {
      res.status(404).json({ error: "文件不存在" });
      return;
    }
    await openWithSystem(path);
    res.json({ success: true });
  });

  app.get("/api/open-folder", localOnly, csrfGuard, ({ query }, res) => {
    const folder = queryText(query, "folder");
    const file = queryText(query, "file");
    if (folder && !pathInDownloads(folder, file)) {
      res.status(400).json({ error: "Invalid path" });
      return;
    }
    // The user sees whether the window comes.
    show(folder, file).catch(() => {});
    res.json({ success: true });
  });

  async function show(folder?: string, file?: string): Promise<void> {
    const found = folder && file && findOwnFile(DIRS, { folder }, { localName: file, downloaded: true });
    if (found) return showInFileManager(found);
    const path = pathInDownloads(folder);
    return openWithSystem(path && isFolder(path) ? path : DIRS.downloads);
  }

  /** Null when a name leads out of the downloads folder, or a file's name out of its folder. */
  function pathInDownloads(...names: (string | undefined)[]): string | null {
    try {
      return names.reduce<string>((path, name) => (name ? containedPath(path, name) : path), DIRS.downloads);
    } catch {
      return null;
    }
  }
}
