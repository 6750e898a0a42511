const PAUSE_MS = 100;

/** A function that works ten times a second at most, however often it is called. */
export function paced<Input extends unknown[]>(work: (...input: Input) => void): (...input: Input) => void {
  let nextTime = 0;
  return (...input) => {
    if (performance.now() < nextTime) return;
    nextTime = performance.now() + PAUSE_MS;
    work(...input);
  };
}
