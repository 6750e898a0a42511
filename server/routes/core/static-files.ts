import type { ServerResponse } from "node:http";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import express, { type Express, type RequestHandler } from "express";
import { builtFolder } from "../../files/built.ts";
import { isReallyWithin } from "../../files/contained-path.ts";
import type { RouteContext } from "../../route-context.ts";

const PAGE_FOLDER = fileURLToPath(new URL("app", builtFolder));
const THREE_FOLDER = dirname(createRequire(import.meta.url).resolve("three"));
const ONLY_FILES = { dotfiles: "ignore", fallthrough: true, index: false, redirect: false } as const;

/** The page with all that belongs to it, and the 3D library for whoever wants to load it without a network. */
export function registerPage(app: Express): void {
  app.get("/", (_req, res) => {
    res.set("Cache-Control", "no-store").sendFile("index.html", { root: PAGE_FOLDER, cacheControl: false });
  });
  app.use(express.static(PAGE_FOLDER, ONLY_FILES));
  app.use("/three", express.static(THREE_FOLDER, ONLY_FILES));
}

/** The library's own files. */
export function registerMedia(app: Express, { DIRS }: Pick<RouteContext, "DIRS">): void {
  app.use("/covers", serveMedia(DIRS.covers));
  app.use("/downloads", serveMedia(DIRS.downloads));
  app.use("/images", serveMedia(DIRS.images));
}

function serveMedia(folder: string): RequestHandler {
  const serve = express.static(folder, { ...ONLY_FILES, setHeaders: takeRightsAway });
  // `serve` keeps to the folder by name only: it would follow a link out of it.
  return (req, res, next) => (staysWithin(folder, req.path) ? serve(req, res, next) : next());
}

/** An HTML or SVG file of the library could otherwise act as the application. */
function takeRightsAway(res: ServerResponse): void {
  res.setHeader("X-Content-Type-Options", "nosniff");
  res.setHeader("Content-Security-Policy", "sandbox");
}

function staysWithin(folder: string, urlPath: string): boolean {
  try {
    return isReallyWithin(folder, join(folder, decodeURIComponent(urlPath)));
  } catch {
    return false; // no valid address
  }
}
