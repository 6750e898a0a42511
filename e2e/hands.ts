import { type ChildProcess, spawnSync } from "node:child_process";
import { setTimeout as wait } from "node:timers/promises";
import { runInWindow } from "./desktop-program.ts";

/** What a user does in the program's window, with the mouse and the keyboard. */
export function handsIn(program: ChildProcess) {
  return { click, visit };

  /** In the middle of an element, or at a place in it. */
  async function click(selector: string, at?: readonly [x: number, y: number]): Promise<void> {
    const box = await runInWindow(
      program,
      `for (;;) {
        const { x, y, width, height } = document.querySelector("${selector}")?.getBoundingClientRect() ?? {};
        if (window.fetchModels && width > 0) return [x, y, width, height]; // by then the page listens
        await new Promise(requestAnimationFrame);
      }`,
    );
    const [x, y, width, height] = box as [number, number, number, number];
    const [left, top] = at ?? [width / 2, height / 2];
    const window = spawnSync("xdotool", ["search", "--onlyvisible", "--name", "^Plivora$"], { encoding: "utf8" });
    useHands("mousemove", "--window", window.stdout.trim(), String(x + left), String(y + top), "click", "1");
    await wait(200); // a user's hands are no faster
  }

  async function visit(address: string): Promise<void> {
    await click("#browse-btn");
    do {
      await click("#qb-addr");
      useHands("key", "ctrl+a");
      useHands("type", address);
    } while (!(await isInAddressField(address))); // a busy virtual screen loses or repeats keys at times
    useHands("key", "Return");
  }

  /** Keys take a moment to arrive. */
  async function isInAddressField(address: string): Promise<boolean> {
    for (let looks = 0; looks < 30; looks++) {
      const value = await runInWindow(program, `return document.querySelector("#qb-addr").value`);
      if (value === address) return true;
      await wait(100);
    }
    return false;
  }
}

/** On whatever has the pointer or the keyboard. */
export function useHands(...actions: string[]): void {
  spawnSync("xdotool", actions);
}
