/** Answers a function that runs tasks one after another, in the order in which it gets them. */
export function oneAtATime() {
  let last: Promise<unknown> = Promise.resolve();
  return function inTurn<Result>(task: () => Promise<Result>): Promise<Result> {
    const result = last.then(task, task);
    last = result;
    return result;
  };
}
