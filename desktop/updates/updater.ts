/*
 * Keeps the state of the program's updates and carries a newer version from check to download to
 * installation, asking the user before each of the last two. The client's findings come as events,
 * which change the state, send a copy to the page and may open a box. Therefore setupAutoUpdater
 * has to attach the listeners before a check can lead anywhere; the check's own promise tells only
 * whether asking worked. One flag remembers that a user is waiting and is spent by the first
 * outcome reported.
 */
import type { AppVersion, UpdateCheck, UpdaterState } from "../../common/desktop-records.ts";
import { currentSession } from "../../server/access/runtime-identity.ts";
import { isBetaBuild } from "../../server/core/app-info.ts";
import { DEFAULT_UPDATE_URL } from "../../server/core/outside-addresses.ts";
import type { DesktopContext } from "../desktop-context.ts";
import type { MessageBox } from "../toolkit/platform.ts";

type UpdaterContext = Pick<DesktopContext, "platform" | "messages" | "mainWindow" | "tray">;

const FIRST_CHECK_DELAY_MS = 15_000;
const NOT_INSTALLED = "The update component isn't installed.";
/**
 * Spread into the state to clear what an earlier check or download left there.
 */
const NONE = { availableVersion: null, downloadedVersion: null, progress: null, lastError: null };

/** Lets the page ask which version runs and whether there is a newer one. Answers the updater. */
export function setupUpdaterIPC(context: UpdaterContext) {
  const { platform, messages, tray } = context;
  const { app } = platform;
  const updater = createUpdater(context);
  messages.onRequest("get-app-version", (): AppVersion => {
    // Without a session all three become null. The defaults replace undefined only, so values that
    // are present pass through.
    const { buildId = null, sourceSha256 = null, frontendSha256 = null } = currentSession() ?? {};
    const { feedUrl } = updater.state();
    const build = { version: app.version, buildId, sourceSha256, frontendSha256 };
    return { ...build, isPackaged: app.packaged, updateFeedUrl: feedUrl, hasTray: tray() !== null };
  });
  messages.onRequest("get-updater-state", updater.state);
  messages.onRequest("check-for-updates", () => updater.checkForAppUpdates({ manual: true }));
  return updater;
}

function createUpdater({ platform, mainWindow }: UpdaterContext) {
  const { app, dialogs, updates: client } = platform;
  // An empty variable also falls back to the default, which ?? would not do.
  const feedUrl = process.env.PLIVORA_UPDATE_URL || DEFAULT_UPDATE_URL;
  let updaterState: UpdaterState = { status: "idle", currentVersion: app.version, ...NONE, feedUrl };
  /** The user waits for the outcome; else only good news are worth a box. */
  let manualUpdateCheck = false;
  // Hands out a copy, so a caller can't change the state behind emitUpdaterStatus.
  return { state: () => ({ ...updaterState }), setupAutoUpdater, checkForAppUpdates };

  function setupAutoUpdater(): void {
    emitUpdaterStatus({ status: "idle", lastError: null });
    if (!client) {
      emitUpdaterStatus({ status: "unavailable", lastError: NOT_INSTALLED });
      return;
    }
    const isBeta = isBetaBuild(app.version);
    try {
      client.configure({ feedUrl, channel: isBeta ? "beta" : "latest", allowPrerelease: isBeta });
    } catch (error) {
      // A failed configuration is logged only; the listeners below are still attached and the
      // first check is still planned.
      console.error("[Updater] setFeedURL failed:", (error as Error).message);
    }
    client.on("checking", () => emitUpdaterStatus({ status: "checking", progress: null, lastError: null }));
    client.on("not-available", () => void tellNoUpdate());
    client.on("available", ({ version }) => void offerDownload(version));
    client.on("progress", ({ percent = 0, transferred = 0, total = 0, bytesPerSecond = 0 }) => {
      const progress = { percent: Math.round(percent), transferred, total, bytesPerSecond };
      emitUpdaterStatus({ status: "downloading", progress, lastError: null });
    });
    client.on("downloaded", ({ version }) => void offerInstallation(version));
    client.on("error", (error) => void failCheck(error));
    // The timer passes no arguments, so this check is not manual and stays quiet unless it finds
    // something. Through unref the waiting timer doesn't keep the process alive.
    if (app.packaged) setTimeout(checkForAppUpdates, FIRST_CHECK_DELAY_MS).unref();
  }

  async function checkForAppUpdates({ manual = false } = {}): Promise<UpdateCheck> {
    manualUpdateCheck ||= manual; // the user goes on waiting when the program's own check comes in between
    if (!client) {
      emitUpdaterStatus({ status: "unavailable", lastError: NOT_INSTALLED });
      await tellIfAsked({ type: "error", title: "Updater unavailable", message: NOT_INSTALLED });
      return { ok: false, reason: "unavailable" };
    }
    if (!app.packaged && process.env.PLIVORA_UPDATER_DEV !== "1") {
      emitUpdaterStatus({ status: "dev-skipped", lastError: null });
      const message = "Update checks run only in packaged builds.";
      await tellIfAsked({ type: "info", title: "Updater disabled in development", message });
      return { ok: false, reason: "development-build" };
    }
    // Comes after the flag is set: a user who asks during a running check gets busy back at once,
    // and the box when that check ends.
    if (updaterState.status === "checking" || updaterState.status === "downloading") {
      return { ok: false, reason: "busy", state: { ...updaterState } };
    }
    // Set before the client is called, so a second check started meanwhile already finds the
    // updater busy.
    emitUpdaterStatus({ status: "checking", lastError: null, progress: null });
    try {
      await client.check();
      return { ok: true };
    } catch (error) {
      await failCheck(error as Error);
      return { ok: false, reason: "error", error: (error as Error).message };
    }
  }

  function emitUpdaterStatus(patch: Partial<UpdaterState>): void {
    // The version comes last so that no patch can override it. The state is kept even when there
    // is no window to send it to.
    updaterState = { ...updaterState, ...patch, currentVersion: app.version };
    mainWindow()?.page.send("updater-status", { ...updaterState });
  }

  async function tellNoUpdate(): Promise<void> {
    emitUpdaterStatus({ status: "not-available", availableVersion: null, progress: null, lastError: null });
    const detail = `Current version: ${app.version}`;
    await tellIfAsked({ type: "info", title: "No update available", message: "Plivora is up to date.", detail });
  }

  async function offerDownload(version: string): Promise<void> {
    if (!isNewerUpdate(version)) return rejectStaleUpdate();
    emitUpdaterStatus({ status: "available", availableVersion: version, progress: null, lastError: null });
    // The offer is shown whether or not the user asked. Only this box is awaited here, not by
    // check, so the check can finish while the question is open.
    const isWanted = await ask("Download", {
      title: "Update available",
      message: `Plivora ${version} is available.`,
      detail: "Download it now? You can keep using the app while the update downloads.",
    });
    manualUpdateCheck = false;
    if (!isWanted) return;
    // From here until another event changes the status, further checks answer busy.
    emitUpdaterStatus({ status: "downloading", progress: null });
    try {
      await client!.download();
    } catch (error) {
      const { message: detail } = error as Error;
      emitUpdaterStatus({ status: "error", lastError: detail });
      const message = "The update could not be downloaded.";
      // Uses tell and not tellIfAsked: the user agreed to this download, and the flag was cleared
      // above.
      await tell({ type: "error", title: "Update download failed", message, detail });
    }
  }

  async function offerInstallation(version: string): Promise<void> {
    // Checked again, because a download that is already there can be announced without a preceding
    // offer.
    if (!isNewerUpdate(version)) return rejectStaleUpdate();
    emitUpdaterStatus({ status: "downloaded", downloadedVersion: version, progress: null, lastError: null });
    const isWanted = await ask("Restart and install", {
      title: "Update ready",
      message: "The update has been downloaded.",
      detail: "Restart Plivora now to install it?",
    });
    // With Later the status stays at downloaded and nothing is installed from here.
    if (isWanted) client!.quitAndInstall();
  }

  /** What the client tells by an event, it may also answer to the one who asked: the user reads it once. */
  async function failCheck({ message: detail }: Error): Promise<void> {
    emitUpdaterStatus({ status: "error", lastError: detail, progress: null });
    const message = "Plivora could not check for updates.";
    await tellIfAsked({ type: "error", title: "Update check failed", message, detail });
  }

  function rejectStaleUpdate(): void {
    emitUpdaterStatus({ status: "not-available", ...NONE });
    manualUpdateCheck = false;
  }

  function isNewerUpdate(version: unknown): boolean {
    try {
      // The trim comparison turns away "1.1.0 ", and a result above 0 is required: with 1.0.0
      // running, 1.1.0 passes while 1.0.0 and 0.9.0 don't.
      return typeof version === "string" && version === version.trim() && client!.compare(version, app.version) > 0;
    } catch {
      return false; // it is no version
    }
  }

  async function tellIfAsked(box: Notice): Promise<void> {
    // Read and cleared before the box is awaited. A second report of the same outcome that comes
    // while the box is open then finds false and stays silent.
    const isAsked = manualUpdateCheck;
    manualUpdateCheck = false;
    if (isAsked) await tell(box);
  }

  async function tell(box: Notice): Promise<void> {
    await show({ ...box, buttons: ["OK"], defaultId: 0, cancelId: 0 });
  }

  async function ask(yes: string, box: Omit<Notice, "type">): Promise<boolean> {
    // The accepting button has index 0, while Later and dismissing the box both give 1, so only a
    // deliberate press counts as consent.
    return (await show({ ...box, type: "info", buttons: [yes, "Later"], defaultId: 0, cancelId: 1 })) === 0;
  }

  /** A box that can't be shown counts as closed. */
  async function show(box: MessageBox): Promise<number> {
    // For a question the cancelId is 1, so a box that fails neither starts a download nor a
    // restart.
    return dialogs.message(mainWindow(), box).catch(() => box.cancelId);
  }
}

type Notice = Pick<MessageBox, "type" | "title" | "message" | "detail">;
