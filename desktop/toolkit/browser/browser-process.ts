import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync } from "node:fs";
import type { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { environmentForOutsidePrograms } from "../../../server/core/outside-programs.ts";
import { createDevTools, type DevTools, tell } from "./devtools.ts";

export interface BrowserProcess {
  readonly devTools: DevTools;
  readonly ended: Promise<void>;
  /** Opens a window without an address bar; it shows up as a new page in the DevTools. */
  openAppWindow(startPage: string, size: { width: number; height: number }): void;
  stop(): Promise<void>;
}

/** A browser that was killed gives its profile free within two seconds. */
const LONGEST_START_MS = 10_000;
const RETRY_DELAY_MS = 300;
const LONGEST_STOP_MS = 3000;

const noBrowser = () => new Error("There is no browser of the Chromium family. CHROMIUM_PATH can name one.");
const cannotStart = (executable = "") => new Error(`The browser can't be started: ${executable}`);

/** Starts a browser with a profile of its own and without a window. It ends with this process, even when that is killed. */
export async function startBrowser(executable: string | undefined, profile: string): Promise<BrowserProcess> {
  const deadline = Date.now() + LONGEST_START_MS;
  for (;;) {
    const browser = await startIfProfileIsFree(executable, profile);
    if (browser) return browser;
    if (Date.now() > deadline) throw cannotStart(executable);
    await wait(RETRY_DELAY_MS);
  }
}

/** Null when another browser uses the profile: that of a running launch, or one that our killed predecessor has left. */
export async function startIfProfileIsFree(
  executable: string | undefined,
  profile: string,
): Promise<BrowserProcess | null> {
  if (!executable) throw noBrowser();
  mkdirSync(profile, { recursive: true });
  const browser = launch(executable, profile, ["--no-startup-window"]);
  const closed = new Promise((resolve) => browser.on("close", resolve));
  const devTools = connect(browser);
  if (await isRunning(devTools)) return run(executable, profile, browser, devTools);
  await closed;
  if (browser.exitCode !== 0) throw cannotStart(executable);
  return null;
}

function run(executable: string, profile: string, browser: ChildProcess, devTools: DevTools): BrowserProcess {
  const ended = hasEnded(browser) ? Promise.resolve() : once(browser, "exit").then(() => {});
  let messenger: ChildProcess | undefined;
  return { devTools, ended, openAppWindow, stop };

  /** A further launch with the same profile only hands its wish to the running browser. */
  function openAppWindow(startPage: string, { width, height }: { width: number; height: number }): void {
    messenger = launch(executable, profile, [`--app=${startPage}`, `--window-size=${width},${height}`]);
  }

  async function stop(): Promise<void> {
    tell(devTools.browser, "Browser.close");
    messenger?.kill();
    const timer = setTimeout(() => browser.kill("SIGKILL"), LONGEST_STOP_MS);
    await ended;
    clearTimeout(timer);
  }
}

/** Every launch gets pipes for the DevTools: a browser ends when nobody holds their other ends any more. */
function launch(executable: string, profile: string, options: string[]): ChildProcess {
  const isRoot = process.getuid?.() === 0; // then the browser's sandbox can't be used
  const browser = spawn(
    executable,
    [
      `--user-data-dir=${profile}`,
      "--remote-debugging-pipe",
      "--class=Plivora",
      "--no-first-run",
      "--no-default-browser-check",
      "--hide-crash-restore-bubble",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-sync",
      "--disable-quic",
      // A page that comes back is a new document, with new rules. Nobody needs to translate a program.
      "--disable-features=BackForwardCache,Translate",
      "--enable-unsafe-swiftshader", // draws the models where no graphics card does; unsafe for pages that aren't ours
      "--password-store=basic",
      ...(isRoot ? ["--no-sandbox", "--test-type"] : []),
      ...options,
    ],
    { env: environmentForOutsidePrograms(), stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] },
  );
  browser.on("error", () => {}); // told by `isRunning`
  return browser;
}

function connect({ stdio }: ChildProcess): DevTools {
  return createDevTools(stdio[3] as Writable, stdio[4] as Readable);
}

async function isRunning({ browser }: DevTools): Promise<boolean> {
  return browser.send("Browser.getVersion").then(
    () => true,
    () => false,
  );
}

function hasEnded({ exitCode, signalCode }: ChildProcess): boolean {
  return exitCode !== null || signalCode !== null;
}
