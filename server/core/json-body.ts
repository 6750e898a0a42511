import express, { type Request, type RequestHandler } from "express";
import { Failure } from "../../common/failure.ts";
import { breakOffRefused } from "./sent-file.ts";

const MAX_JSON_BYTES = 50 * 1024 * 1024;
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

/** The headers don't always tell: some clients announce a body of unknown length, and send none. */
function isEmpty(req: Request): Promise<boolean> {
  return new Promise((resolve) => {
    req.once("data", () => resolve(false)).once("end", () => resolve(true));
  });
}
