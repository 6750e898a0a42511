import type { Request, Response } from "express";

/** How long the rest of a file is taken after its refusal. */
const LONGEST_REST_MS = 1000;

/**
 * A file that a request consists of, for a route that may give up amid it, as on a full disk. The rest is taken all the same:
 * else the connection would stand still, and with it whatever is asked on it next.
 */
export async function* sentFile(req: Request): AsyncGenerator<Uint8Array> {
  try {
    yield* req.iterator({ destroyOnReturn: false });
  } finally {
    req.resume();
  }
}

/** Browsers hear that a file is refused only when they have sent all of it, or can't: many gigabytes would take minutes. */
export function breakOffRefused(req: Request, res: Response): void {
  res.once("finish", () => {
    if (req.complete) return;
    const timer = setTimeout(() => req.socket.destroy(), LONGEST_REST_MS);
    req.once("close", () => clearTimeout(timer)); // the next request may be on its way
  });
}
