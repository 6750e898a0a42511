import { setImmediate as nextTurn } from "node:timers/promises";

/** The longest that a request has to wait for its turn. */
const TURN_MS = 5;

/** For long work on the library: answers what to await between its steps, so that requests are answered meanwhile. */
export function createTurnTaking(): () => Promise<void> {
  let endOfTurn = 0;
  return async function giveWay() {
    if (performance.now() < endOfTurn) return;
    await nextTurn();
    endOfTurn = performance.now() + TURN_MS;
  };
}
