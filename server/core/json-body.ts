import express, { type Request, type RequestHandler } from "express";
import { Failure } from "../../common/failure.ts";

const MAX_JSON_BYTES = 50 * 1024 * 1024;
/** The one route that takes a file as it is. */
const RAW_UPLOAD = "/api/product-pack/upload";

const notJson = () =>
  new Failure(415, 'What a request holds has to be JSON, sent with the header "Content-Type: application/json".', {
    code: "unsupported_media_type",
  });

/** Reads what requests hold, and refuses what isn't JSON: its route would see an empty request, and report success. */
export const readJsonBody: readonly RequestHandler[] = [
  express.json({ type: "application/json", limit: MAX_JSON_BYTES, strict: true, inflate: false }),
  async (req, _res, next) => {
    const isUnread = req.is("application/json") === false && req.path !== RAW_UPLOAD;
    if (isUnread && !(await isEmpty(req))) throw notJson();
    req.body ??= {};
    next();
  },
];

/** The headers don't always tell: some clients announce a body of unknown length, and send none. */
function isEmpty(req: Request): Promise<boolean> {
  return new Promise((resolve) => {
    req.once("data", () => resolve(false)).once("end", () => resolve(true));
  });
}
