/**
 * Tells answers that still count from those that come too late.
 *
 * `ask()` marks a request and gives the question to put when its answer, or its failure, is there: does it still
 * count? It doesn't when a later request's answer already stands. `forget()` says that what was asked for has
 * changed: nothing asked before counts any more. Call it before each `ask()` where only the newest may count.
 */
export function createLateAnswerGuard() {
  let lastAsked = 0;
  let lastAccepted = 0;
  let oldestWanted = 0;
  return { ask, forget };

  function ask(): () => boolean {
    const request = ++lastAsked;
    return () => {
      if (request < lastAccepted || request < oldestWanted) return false;
      lastAccepted = request;
      return true;
    };
  }

  function forget(): void {
    oldestWanted = lastAsked + 1;
  }
}
