import type { ServerResponse } from "node:http";
import { createRequire } from "node:module";
import { dirname, join, relative, sep } from "node:path";
import { fileURLToPath } from "node:url";
import type { Database } from "better-sqlite3";
import express, { type Express, type RequestHandler } from "express";
import { percentDecoded } from "../../../common/percent-decoding.ts";
import { PLUGIN_SANDBOX_PATH, PLUGIN_SANDBOX_POLICY } from "../../../common/plugin-sandbox.ts";
import { builtFolder } from "../../files/built.ts";
import { isReallyWithin } from "../../files/contained-path.ts";
import { findEncodedFile } from "../../files/encoded-name.ts";
import type { RouteContext } from "../../route-context.ts";
import { createHiddenFileFinder, isHidden } from "./hidden-files.ts";

const PAGE_FOLDER = fileURLToPath(new URL("app", builtFolder));
const SANDBOX_WORKER = join(PAGE_FOLDER, PLUGIN_SANDBOX_PATH);
const THREE_FOLDER = dirname(createRequire(import.meta.url).resolve("three"));
const ONLY_FILES = { dotfiles: "ignore", fallthrough: true, index: false, redirect: false } as const;
/** A foreign page could lay ours over itself, unseen, and have the user click on what they don't see. */
const OUT_OF_FRAMES = { "X-Frame-Options": "DENY", "Content-Security-Policy": "frame-ancestors 'none'" } as const;

/** The page with all that belongs to it, and the 3D library for whoever wants to load it without a network. */
export function registerPage(app: Express): void {
  app.get("/", (_req, res) => {
    res.set({ ...OUT_OF_FRAMES, "Cache-Control": "no-store" });
    res.sendFile("index.html", { root: PAGE_FOLDER, cacheControl: false });
  });
  app.use(express.static(PAGE_FOLDER, { ...ONLY_FILES, setHeaders: lockPage }));
  app.use("/three", express.static(THREE_FOLDER, ONLY_FILES));
}

function lockPage(res: ServerResponse, path: string): void {
  // Every file: on Windows and macOS, "INDEX.HTML" is the page, too.
  res.setHeaders(new Map(Object.entries(OUT_OF_FRAMES)));
  // What a worker may do is decided by the answer with its script.
  if (path === SANDBOX_WORKER) res.setHeader("Content-Security-Policy", PLUGIN_SANDBOX_POLICY);
}

/** The library's own files. */
export function registerMedia(app: Express, { DIRS, db }: Pick<RouteContext, "DIRS" | "db">): void {
  app.use("/covers", serveMedia(DIRS.covers));
  app.use("/downloads", serveMedia(DIRS.downloads), serveOtherNames(DIRS.downloads, db));
  app.use("/images", serveMedia(DIRS.images));
}

function serveMedia(folder: string, dotfiles: "allow" | "ignore" = "ignore"): RequestHandler {
  const serve = express.static(folder, { ...ONLY_FILES, dotfiles, setHeaders: takeRightsAway });
  // `serve` keeps to the folder by name only: it would follow a link out of it.
  return (req, res, next) => (staysWithin(folder, req.path) ? serve(req, res, next) : next());
}

/**
 * Serves what lies there under an encoded name, to whoever asks for the decoded one, and the hidden files of assets. What
 * a file is called on the disk decides, however it was asked for.
 */
function serveOtherNames(folder: string, db: Database): RequestHandler {
  const serve = serveMedia(folder, "allow");
  const isOfAsset = createHiddenFileFinder(db);
  return async (req, res, next) => {
    const { url, path } = req;
    const askedFor = percentDecoded(path);
    const file = askedFor && (await findEncodedFile(folder, askedFor));
    const name = file ? relative(folder, file) : "";
    if (!name || (isHidden(name) && !isOfAsset(name))) return next();
    req.url = `/${name.split(sep).map(encodeURIComponent).join("/")}`;
    serve(req, res, () => {
      req.url = url;
      next();
    });
  };
}

/** An HTML or SVG file of the library could otherwise act as the application. */
function takeRightsAway(res: ServerResponse): void {
  res.setHeader("X-Content-Type-Options", "nosniff");
  res.setHeader("Content-Security-Policy", "sandbox");
}

function staysWithin(folder: string, urlPath: string): boolean {
  const path = percentDecoded(urlPath);
  return path !== null && isReallyWithin(folder, join(folder, path));
}
