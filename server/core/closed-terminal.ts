/**
 * Lets the process go on when its terminal is closed. Each failed write would be an exception otherwise, and the note of
 * it the next write.
 */
export function outliveTerminal(): void {
  for (const output of [process.stdout, process.stderr]) output.on("error", () => {});
}
