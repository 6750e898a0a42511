import type { Express } from "express";
import { classifyEagleLibraryPath } from "../../imports/eagle/eagle-library-recognition.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyList } from "../body-values.ts";

const MAX_FOLDERS = 200;

/** Tells the page which import a chosen folder goes to. */
export function registerClassifyFoldersRoute(
  app: Express,
  { localOnly, csrfGuard }: Pick<RouteContext, "localOnly" | "csrfGuard">,
): void {
  app.post("/api/import/classify-folders", localOnly, csrfGuard, async ({ body }, res) => {
    const paths = bodyList(body, "folderPaths") ?? [];
    if (paths.length === 0 || paths.length > MAX_FOLDERS) {
      res.status(400).json({ error: "folderPaths must contain between 1 and 200 folders." });
      return;
    }
    const found = await Promise.all(paths.map(classifyEagleLibraryPath));
    const sources = found.map((source, index) =>
      source.kind === "invalid" ? { index, kind: source.kind, code: source.code } : { index, kind: source.kind },
    );
    res.json({ sources });
  });
}
