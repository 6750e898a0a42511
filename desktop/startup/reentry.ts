import { statSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { isPlainRecord } from "../../common/exact-record.ts";
import type { BuildIdentity } from "../../server/access/runtime-identity.ts";
import { realPathOf } from "../../server/files/contained-path.ts";
import { digest } from "../../server/files/exact-folder.ts";
import type { DesktopApp, MainWindow } from "../toolkit/platform.ts";

interface LaunchFolders {
  /** The user's own folder for this program. */
  profile: string;
  data: string;
  /** Where this build is installed. */
  application: string;
}

/** The same for launches that would show the same library in the same program; only they may come down to one window. */
export function reentryKey(build: BuildIdentity, { profile, data, application }: LaunchFolders): string {
  const { buildId, sourceSha256, frontendSha256, version } = build;
  const folders = [profile, data, application].map(canonicalFolder);
  return digest(JSON.stringify(["plivora.reentry.v1", buildId, sourceSha256, frontendSha256, version, ...folders]));
}

/**
 * Keeps launches with the same key down to one. The later ones end at once, and the first brings its window forward, now
 * or as soon as it has one.
 */
export function createReentry(app: DesktopApp) {
  let ownKey: string | undefined;
  let mainWindow: () => MainWindow | null = () => null;
  let isAwaited = false;
  app.on("second-instance", (data) => {
    if (ownKey && isPlainRecord(data) && data.reentryKey === ownKey) comeForward();
  });
  return { acquireLock, honour };

  /** False when another launch holds it, which is told. */
  async function acquireLock(build: BuildIdentity, folders: LaunchFolders): Promise<boolean> {
    ownKey = reentryKey(build, folders);
    return app.lock(join(app.folders.temp, "plivora-reentry-v1", ownKey), { reentryKey: ownKey });
  }

  /** To be called once there is a window. */
  function honour(current: () => MainWindow | null): void {
    mainWindow = current;
    if (isAwaited) comeForward();
  }

  function comeForward(): void {
    const window = mainWindow();
    isAwaited = window === null;
    window?.bringForward();
  }
}

/** Links are followed as far as the folder exists, so that making it later leaves its name as it is. */
function canonicalFolder(path: string): string {
  const missing: string[] = [];
  let existing = resolve(path);
  for (;;) {
    try {
      const canonical = realPathOf(existing);
      if (!statSync(canonical).isDirectory()) throw new Error("DESKTOP_IDENTITY_MISMATCH");
      const whole = join(canonical, ...missing);
      return process.platform === "win32" ? whole.toLowerCase() : whole;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT" || dirname(existing) === existing) throw error;
      missing.unshift(basename(existing));
      existing = dirname(existing);
    }
  }
}
