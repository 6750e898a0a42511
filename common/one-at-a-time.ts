/** Answers a function that runs tasks one after another, in the order in which it gets them. */
export function oneAtATime() {
  let last: Promise<void> = Promise.resolve();
  return function inTurn<Result>(task: () => Promise<Result>): Promise<Result> {
    const result = last.then(task);
    last = result.then(forget, forget); // whoever asked has the result or the failure; a large one isn't kept here too
    return result;
  };
}

function forget(): void {}
