import type { Browser } from "playwright-core";
import { afterAll, beforeAll } from "vitest";
import { openBrowser } from "./browser.ts";
import { type DesktopWindowOptions, openDesktopWindow } from "./desktop-window.ts";
import { startPlivora } from "./plivora.ts";

/**
 * The program and a browser for the tests of one file. Both start before the first test and end after the last one;
 * `fillLibrary` comes in between.
 */
export function runProgram(fillLibrary?: (program: RunningProgram) => Promise<void>): RunningProgram {
  let browser: Browser;
  let plivora: Awaited<ReturnType<typeof startPlivora>>;
  const program: RunningProgram = {
    address: () => plivora.address,
    downloadsFolder: () => `${plivora.dataFolder}/downloads`,
    openWindow: (options) => openDesktopWindow(browser, plivora.address, options),
    post,
    addAsset,
  };
  beforeAll(async () => {
    browser = await openBrowser();
    plivora = await startPlivora();
    await fillLibrary?.(program);
  }, 300_000);
  afterAll(async () => {
    await browser?.close();
    await plivora?.stop();
  });
  return program;

  async function post(path: string, body: object): Promise<{ id: string }> {
    const answer = await fetch(plivora.address + path, {
      method: "POST",
      headers: { "Content-Type": "application/json", Origin: plivora.address },
      body: JSON.stringify(body),
    });
    if (!answer.ok) throw new Error(await answer.text());
    return answer.json();
  }

  async function addAsset(name: string, files: Readonly<Record<string, Buffer | string>>): Promise<void> {
    const { id } = await post("/api/models", { name });
    for (const [filename, content] of Object.entries(files)) {
      await post(`/api/models/${id}/upload`, { filename, data: Buffer.from(content).toString("base64") });
    }
  }
}

interface RunningProgram {
  address(): string;
  /** Where the library's files lie. */
  downloadsFolder(): string;
  openWindow(options?: DesktopWindowOptions): ReturnType<typeof openDesktopWindow>;
  /** Asks the server to make something; answers its record. */
  post(path: string, body: object): Promise<{ id: string }>;
  /** An asset with these files, by their names. */
  addAsset(name: string, files: Readonly<Record<string, Buffer | string>>): Promise<void>;
}
