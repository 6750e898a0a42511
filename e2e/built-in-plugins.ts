/*
 * Opens the library in a browser next to a desktop window that runs the built-in plug-ins. The
 * window must report them as active before the browser loads the page, and the page is handed over
 * once they are active there too. Whoever calls this must call close in the end.
 */
import { createTestFolder } from "../testing/folders.ts";
import { findFreePort } from "../testing/free-port.ts";
import { openTestScreen } from "../testing/screen.ts";
import { openBrowser } from "./browser.ts";
import { killWindow, launchWindow, mintTicket, runInWindow } from "./desktop-program.ts";

/** The library in a paired browser, where these plug-ins run that come with the program. */
export async function openBuiltInPlugins(plugins: readonly string[]) {
  const closeScreen = await openTestScreen();
  const userData = createTestFolder();
  const port = await findFreePort();
  const address = `http://127.0.0.1:${port}`;
  const program = await launchWindow(port, userData, { pressed: "Allow", env: { RUN_BUILT_IN_PLUGINS: "1" } });
  // The user agrees to them in the window. A browser that asks before is refused, and doesn't ask again.
  await runInWindow(
    program,
    `
    const areActive = ${areActive};
    while (!areActive(${JSON.stringify(plugins)})) await new Promise((done) => setTimeout(done, 50));`,
  );
  const browser = await openBrowser();
  const page = await browser.newPage({ viewport: { width: 1400, height: 900 } });
  // Runs before the page's own scripts, so the notice counts as accepted from the first load.
  await page.addInitScript(() => localStorage.setItem("plivora.privacy-notice.v1", "accepted"));
  // The ticket stands in the fragment, which a browser doesn't send along with its requests.
  await page.goto(`${address}/#plivora-session=${await mintTicket(program)}`);
  await page.waitForFunction(areActive, plugins);
  return { page, userData, ask, close };

  async function ask<Answer>(path: string, body?: object): Promise<Answer> {
    const headers = { "X-Local-Token": "token", "Content-Type": "application/json" };
    const request = body && { method: "POST", body: JSON.stringify(body) };
    return (await fetch(address + path, { headers, ...request })).json() as Promise<Answer>;
  }

  async function close(): Promise<void> {
    // Closes in the reverse order of opening, the screen last.
    await browser.close();
    await killWindow(program, userData);
    await closeScreen();
  }
}

/** Runs in the page. */
function areActive(ids: readonly string[]): boolean {
  const { pluginManager } = window as unknown as {
    pluginManager?: { getPlugin(id: string): { state: string } | undefined };
  };
  // False while the manager doesn't exist yet, so it may be asked early.
  return ids.every((id) => pluginManager?.getPlugin(id)?.state === "active");
}
