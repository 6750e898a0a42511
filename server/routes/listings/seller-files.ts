/*
 * Lists, copies, writes and shows files in whatever folder the caller names, each route behind the
 * same guard. The handlers only read the request and shape the answer; the work on the disk is
 * done by the functions of listings/seller-files.ts.
 */
import { basename, dirname } from "node:path";
import type { Express } from "express";
import { copyIntoFolder, findPicture, listFolder, writeTextFiles } from "../../listings/seller-files.ts";
import { bodyList } from "../body-values.ts";
import { type ListingGuards, listingGuard, requiredText } from "./listing-request.ts";

/** The files that a seller puts beside the pictures of a listing: own photos and texts, in any folder. */
export function registerSellerFileRoutes(app: Express, ctx: ListingGuards): void {
  const guard = listingGuard(ctx);

  app.get("/api/list-folder", guard, async ({ query }, res) => {
    res.json(await listFolder(requiredText(query, "path")));
  });

  app.post("/api/copy-files", guard, async ({ body }, res) => {
    const destDir = requiredText(body, "destDir");
    const sources = bodyList(body, "sources");
    // An empty or missing list is answered here, before copyIntoFolder can create the target
    // folder. destDir is required even then.
    res.json(sources?.length ? await copyIntoFolder(sources, destDir) : { copied: 0, files: [] });
  });

  app.post("/api/write-text-files", guard, ({ body }, res) => {
    const dir = requiredText(body, "dir");
    const files = bodyList(body, "files");
    // The folder is named in the answer only when there were files to write.
    res.json(files?.length ? { written: writeTextFiles(dir, files), dir } : { written: 0 });
  });

  app.get("/api/file-image", guard, ({ query }, res) => {
    const { path, contentType } = findPicture(requiredText(query, "path"));
    res.set({ "Content-Type": contentType, "Cache-Control": "public, max-age=3600" });
    // sendFile wants an absolute path or a root, hence the split into folder and name. By default
    // it refuses names that begin with a dot, so they are allowed explicitly. cacheControl: false
    // leaves that header to the line above.
    res.sendFile(basename(path), { root: dirname(path), dotfiles: "allow", cacheControl: false });
  });
}
