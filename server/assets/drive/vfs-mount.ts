/// <reference path="./fuse-native.d.ts" />
import { execFile } from "node:child_process";
import { stat } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { promisify } from "node:util";
import type { Database } from "better-sqlite3";
import { oneAtATime } from "../../../common/one-at-a-time.ts";
import { createDriveOperations } from "./drive-operations.ts";
import { createDriveTree } from "./drive-tree.ts";

interface Drive {
  kind: "fuse";
  mountPoint: string;
  unmount(): Promise<void>;
}

type MountAnswer = { ok: true; mountPoint: string; already?: true } | { ok: false; reason: string; hint?: string };
type UnmountAnswer = { ok: true } | { ok: false; reason: string };

const DOKAN_UNAVAILABLE = {
  ok: false,
  reason: "dokan_unavailable",
  hint: "On Windows the library drive needs the Dokan driver, which this release can't use yet.",
} as const;
const FUSE_UNAVAILABLE = {
  ok: false,
  reason: "fuse_unavailable",
  hint: "Install FUSE (on Debian the packages libfuse2 and fuse3), then start Plivora again.",
} as const;

const run = promisify(execFile);
const inTurn = oneAtATime();
let drive: Drive | null = null;

/**
 * Shows the library as a read-only drive, so that other programs open its models by path. This process answers for the
 * drive: if it reads there synchronously itself, or starts a program with a `cwd` there, it waits for itself for ever.
 */
export function mountVault({
  db,
  downloadsDir,
  mountPoint = "/mnt/plivora",
}: {
  db: Database;
  downloadsDir: string;
  mountPoint?: string;
}): Promise<MountAnswer> {
  return inTurn(async () => {
    if (drive) return { ok: true, mountPoint: drive.mountPoint, already: true };
    if (process.platform === "win32") return DOKAN_UNAVAILABLE;
    const Fuse = await loadFuse();
    if (!Fuse) return FUSE_UNAVAILABLE;
    try {
      const path = resolve(mountPoint);
      await detachStale(path);
      const operations = createDriveOperations(createDriveTree({ db, downloadsDir }));
      // A piece that came after a time-out would be written into memory that is no longer ours.
      const fuse = new Fuse(path, operations, { mkdir: true, timeout: false });
      await promisify(fuse.mount.bind(fuse))();
      drive = { kind: "fuse", mountPoint: path, unmount: promisify(fuse.unmount.bind(fuse)) };
      console.log(`[VFSMount] Mounted vault at ${path} via FUSE`);
      return { ok: true, mountPoint: path };
    } catch (error) {
      return { ok: false, reason: (error as Error).message };
    }
  });
}

/** Fails while another program has a file of the drive open. */
export function unmountVault(): Promise<UnmountAnswer> {
  return inTurn(async () => {
    if (!drive) return { ok: false, reason: "not_mounted" };
    try {
      await drive.unmount();
      drive = null;
      return { ok: true };
    } catch (error) {
      return { ok: false, reason: (error as Error).message };
    }
  });
}

export function getMountStatus() {
  return { mounted: drive !== null, mountPoint: drive?.mountPoint ?? null, driver: drive?.kind ?? null };
}

async function loadFuse() {
  try {
    const { default: Fuse } = await import("fuse-native");
    if (process.platform === "linux") await run("fusermount", ["-V"]); // root could mount without it, but not unmount
    // Its own way hands the path to a shell, which would run what stands in it.
    Fuse.unmount = (path, done) => void detach(path).then(() => done(null), done);
    return Fuse;
  } catch {
    return null; // the package is optional, and it needs others of the system
  }
}

async function detach(path: string): Promise<void> {
  const isMounted = (await stat(path)).dev !== (await stat(dirname(path))).dev;
  if (!isMounted) return; // the user has ejected it
  if (process.platform === "linux") await run("fusermount", ["-u", path]);
  else await run("umount", [path]);
}

/** The drive of a process that was killed stays behind, and answers nothing. */
async function detachStale(path: string): Promise<void> {
  const { code } = await stat(path).then(
    () => ({ code: "" }),
    (error: NodeJS.ErrnoException) => error,
  );
  if (code !== "ENOTCONN") return;
  if (process.platform === "linux") await run("fusermount", ["-uz", path]);
  else await run("umount", ["-f", path]);
}
