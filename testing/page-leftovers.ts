import { setImmediate as nextTurn } from "node:timers/promises";
import { afterAll } from "vitest";

/**
 * What a page would still do later ends with the last test of a file, as it ends with a page that is closed. Else it would
 * go on without a document, and fail a run whose tests have all passed.
 */
const { setTimeout: startTimeout, setInterval: startInterval } = globalThis;
const waiting = new Set<NodeJS.Timeout>();
let isClosed = false;

globalThis.setTimeout = noting(startTimeout);
globalThis.setInterval = noting(startInterval);

afterAll(async () => {
  await nextTurn(); // what has its answers already comes to an end
  isClosed = true;
  for (const timer of waiting) clearTimeout(timer);
});

function noting<Start extends typeof startTimeout | typeof startInterval>(start: Start): Start {
  const startNoted = (...call: Parameters<typeof startTimeout>) => {
    const timer = start(...call);
    if (isClosed) clearTimeout(timer);
    else waiting.add(timer);
    return timer;
  };
  return Object.assign(startNoted, start) as unknown as Start;
}
