import { setImmediate as nextTurn } from "node:timers/promises";

/** The longest that a request has to wait for its turn. */
const TURN_MS = 5;

/**
 * For long work on the library: answers what to await between its steps, so that requests are answered meanwhile. Steps of
 * work that is done side by side share the turns: whoever finds one used up by others waits for the next.
 */
export function createTurnTaking(turnMs = TURN_MS): () => Promise<void> {
  let endOfTurn = 0;
  return async function giveWay() {
    while (performance.now() >= endOfTurn) {
      const endOfLastTurn = endOfTurn;
      await nextTurn();
      if (endOfTurn !== endOfLastTurn) continue;
      endOfTurn = performance.now() + turnMs;
      return;
    }
  };
}
