import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import type { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { environmentForOutsidePrograms } from "../../../server/core/outside-programs.ts";
import { prepareProfile } from "./browser-profile.ts";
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

const UNWANTED_FEATURES = [
  "BackForwardCache", // a page that comes back is a new document, with new rules
  "Translate",
  // These ask the browser's maker, each for something else, and tell about the pages' forms.
  "AutofillServerCommunication",
  "NetworkTimeServiceQuerying",
  "OptimizationGuideModelDownloading",
  "OptimizationHints",
];

const noBrowser = () => new Error("Install Chromium, Chrome or Edge, or name one in CHROMIUM_PATH.");
const cannotStart = (executable = "") => new Error(`The browser can't be started: ${executable}`);

/** Starts a browser with a profile of its own and without a window. It ends with this process, even when that is killed. */
export async function startBrowser(
  executable: string | undefined,
  profile: string,
  options: readonly string[],
): Promise<BrowserProcess> {
  const deadline = performance.now() + LONGEST_START_MS;
  for (;;) {
    const browser = await startIfProfileIsFree(executable, profile, options);
    if (browser) return browser;
    if (performance.now() > deadline) throw cannotStart(executable);
    await wait(RETRY_DELAY_MS);
  }
}

/** Null when another browser uses the profile: that of a running launch, or one that our killed predecessor has left. */
export async function startIfProfileIsFree(
  executable: string | undefined,
  profile: string,
  options: readonly string[],
): Promise<BrowserProcess | null> {
  if (!executable) throw noBrowser();
  prepareProfile(profile);
  const launch = (...more: string[]) => launchBrowser(executable, profile, [...options, ...more]);
  const browser = launch("--no-startup-window");
  const closed = new Promise((resolve) => browser.on("close", resolve));
  const devTools = connect(browser);
  if (await isRunning(devTools)) return run(launch, browser, devTools);
  await closed;
  if (browser.exitCode !== 0) throw cannotStart(executable);
  return null;
}

function run(launch: (...more: string[]) => ChildProcess, browser: ChildProcess, devTools: DevTools): BrowserProcess {
  const ended = hasEnded(browser) ? Promise.resolve() : once(browser, "exit").then(() => {});
  let messenger: ChildProcess | undefined;
  return { devTools, ended, openAppWindow, stop };

  /** A further launch with the same profile only hands its wish to the running browser. */
  function openAppWindow(startPage: string, { width, height }: { width: number; height: number }): void {
    messenger = launch(`--app=${startPage}`, `--window-size=${width},${height}`);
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
function launchBrowser(executable: string, profile: string, options: readonly string[]): ChildProcess {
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
      `--disable-features=${UNWANTED_FEATURES.join()}`,
      "--component-updater=url-source=http://127.0.0.1:9/", // it asks for some parts even when updates are off
      "--gaia-url=http://127.0.0.1:9/", // where it asks again and again who has signed in to it
      "--password-store=basic",
      "--test-type", // else a bar above the pages warns of some of these options
      ...(isRoot ? ["--no-sandbox"] : []),
      ...options,
    ],
    { env: environmentOfBrowser(), stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] },
  );
  browser.on("error", () => {}); // told by `isRunning`
  return browser;
}

/**
 * Without an installed UTF-8 locale, Chromium knows only ASCII names of files: it ends the page that is given another one.
 * C.UTF-8 needs no installation. The language of the browser's own texts, which would go with the locale, is named apart.
 */
function environmentOfBrowser(): NodeJS.ProcessEnv {
  const env = environmentForOutsidePrograms();
  if (process.platform !== "linux") return env;
  const { status, stdout } = spawnSync("locale", ["charmap"], { env, encoding: "utf8" });
  if (status !== 0 || stdout.trim() === "UTF-8") return env;
  return { ...env, LC_ALL: "C.UTF-8", LANGUAGE: env.LANGUAGE || env.LC_ALL || env.LC_MESSAGES || env.LANG };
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

/** Calls back with the reason when the process behind a page has ended by itself. */
export function onPageGone({ browser }: DevTools, callback: (reason: string) => void): void {
  browser.on("Target.targetCrashed", ({ status }) => callback(status));
  tell(browser, "Target.setDiscoverTargets", { discover: true, filter: [{ type: "page" }] });
}
