import express, { type Request, type RequestHandler, type Response } from "express";
import { Failure } from "../../common/failure.ts";

const MAX_JSON_BYTES = 50 * 1024 * 1024;
/** How long the rest of a file is taken after its refusal. */
const LONGEST_REST_MS = 1000;
const PACKAGE_UPLOAD = "/api/product-pack/upload";
const FILE_UPLOAD = /^\/api\/models\/[^/]+\/upload$/;

const notJson = () =>
  new Failure(415, 'What a request holds has to be JSON, sent with the header "Content-Type: application/json".', {
    code: "unsupported_media_type",
  });

/** Reads what requests hold, and refuses what isn't JSON: its route would see an empty request, and report success. */
export const readJsonBody: readonly RequestHandler[] = [
  express.json({ type: "application/json", limit: MAX_JSON_BYTES, strict: true, inflate: false }),
  async (req, res, next) => {
    if (isFile(req)) breakOffRefused(req, res);
    const isUnread = req.is("application/json") === false && !isFile(req);
    if (isUnread && !(await isEmpty(req))) throw notJson();
    req.body ??= {};
    next();
  },
];

/** What its route takes as it is. Files for an asset may also come within JSON, so their type tells. */
function isFile(req: Request): boolean {
  return req.path === PACKAGE_UPLOAD || (FILE_UPLOAD.test(req.path) && Boolean(req.is("application/octet-stream")));
}

/**
 * Such a file, for a route that may give up amid it, as on a full disk. The rest is taken all the same: else the
 * connection would stand still, and with it whatever is asked on it next.
 */
export async function* sentFile(req: Request): AsyncGenerator<Uint8Array> {
  try {
    yield* req.iterator({ destroyOnReturn: false });
  } finally {
    req.resume();
  }
}

/** Browsers hear that a file is refused only when they have sent all of it, or can't: many gigabytes would take minutes. */
function breakOffRefused(req: Request, res: Response): void {
  res.once("finish", () => {
    if (req.complete) return;
    const timer = setTimeout(() => req.socket.destroy(), LONGEST_REST_MS);
    req.once("close", () => clearTimeout(timer)); // the next request may be on its way
  });
}

/** The headers don't always tell: some clients announce a body of unknown length, and send none. */
function isEmpty(req: Request): Promise<boolean> {
  return new Promise((resolve) => {
    req.once("data", () => resolve(false)).once("end", () => resolve(true));
  });
}
