import type { Response } from "express";

/** Aborted when an answer is over, which may be because nobody waits for it any more. */
export function endOfAnswer(res: Response): AbortSignal {
  const end = new AbortController();
  res.once("close", () => end.abort());
  return end.signal;
}
