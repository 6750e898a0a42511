// Runs other programs, whose output is ours, and ends them with this one.
import { spawn } from "node:child_process";

/**
 * What ends this process ends the program, too. One that would go on when asked to stop has to be killed.
 * @param {string} file @param {string[]} args @param {{ mustBeKilled?: boolean }} [options]
 */
export function run(file, args, { mustBeKilled = false } = {}) {
  return new Promise((done, fail) => {
    const child = spawn(file, args, { stdio: "inherit" });
    /** @type {NodeJS.Signals[]} */
    const signals = mustBeKilled ? ["SIGTERM", "SIGINT", "SIGHUP"] : ["SIGTERM"];
    const stop = (/** @type {NodeJS.Signals} */ signal) => {
      child.kill(mustBeKilled ? "SIGKILL" : signal);
      if (mustBeKilled) process.kill(process.pid, signal);
    };
    for (const signal of signals) process.once(signal, stop);
    child.on("error", fail);
    child.on("close", (code, signal) => {
      // else the server, which runs in this process, could not be ended
      for (const signal of signals) process.off(signal, stop);
      if (code === 0) done(0);
      else fail(Object.assign(new Error(`${args[0]} ended with ${signal ?? code}`), { exitCode: code ?? 1 }));
    });
  });
}
export const node = (/** @type {string[]} */ ...args) => run(process.execPath, args);
