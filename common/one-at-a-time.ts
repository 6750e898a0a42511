/** Answers a function that runs tasks one after another, in the order in which it gets them. */
export function oneAtATime() {
  let last: Promise<void> = Promise.resolve();
  return function inTurn<Result>(task: () => Promise<Result>): Promise<Result> {
    const result = last.then(task);
    last = result.then(forget, forget); // whoever asked has the result or the failure; a large one isn't kept here too
    return result;
  };
}

/** The same for tasks that wait only for earlier ones of their key. */
export function oneAtATimeByKey() {
  const lastOf = new Map<string, Promise<void>>();
  return function inTurn<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
    const result = (lastOf.get(key) ?? Promise.resolve()).then(task);
    const last = result.then(forget, forget).then(() => {
      if (lastOf.get(key) === last) lastOf.delete(key);
    });
    lastOf.set(key, last);
    return result;
  };
}

function forget(): void {}
