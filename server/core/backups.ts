import { existsSync, readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import { oneAtATime } from "../../common/one-at-a-time.ts";
import { vacuumBackup } from "../db/sqlite-filename.ts";
import { syncFolders } from "../files/disk-sync.ts";
import { removeWhenFree, renameWhenFree } from "../files/held-files.ts";
import { createJobRunner } from "../files/worker-jobs.ts";
import type { BackupJobs } from "./backup-worker.ts";
import type { AppLog } from "./logs.ts";

const DAILY_COPY = /^plivora_\d{8}\.db$/;
/** Also the journal that the database keeps beside a copy while it writes. */
const UNFINISHED_COPY = /^plivora_(\d{8}|(manual|premigration)_.+)\.db\.partial(-\w+)?$/;
const KEPT_DAILY_COPIES = 7;
const DAY_MS = 86_400_000;

const copyInThread = createJobRunner<BackupJobs>("server/core/backup-worker", { timeoutMs: DAY_MS });

export interface Backups {
  /** Makes today's copy unless there is one, and keeps the seven newest. Never fails: it tells the application log. */
  doBackup(): Promise<void>;
  /** Makes a copy of its own for the user, which is kept for good. */
  backUpNow(): Promise<{ file: string; size: number }>;
  /** Every copy in the folder, by name, the last name first. */
  listBackups(): { name: string; size: number; ts: string }[];
}

export function createBackups({ db, backupDir, appLog }: { db: Database; backupDir: string; appLog: AppLog }): Backups {
  /** One copy at a time: then whatever is unfinished in the folder was left by a program that ended too early. */
  const inTurn = oneAtATime();
  return { doBackup, backUpNow, listBackups };

  async function doBackup() {
    try {
      const name = `plivora_${new Date().toISOString().slice(0, 10).replaceAll("-", "")}.db`;
      await inTurn(async () => removeUnfinishedCopies(backupDir));
      if (existsSync(join(backupDir, name))) return;
      await copyTo(name);
      removeOldDailyCopies(backupDir, name);
    } catch (error) {
      appLog("error", `Backup: ${(error as Error).message}`);
    }
  }

  async function backUpNow() {
    const time = new Date().toISOString().replace(/[:.]/g, "-").slice(0, 19);
    const file = `plivora_manual_${time}.db`;
    await copyTo(file);
    return { file, size: statSync(join(backupDir, file)).size };
  }

  function listBackups() {
    if (!existsSync(backupDir)) return [];
    const names = readdirSync(backupDir).filter((name) => name.endsWith(".db"));
    return names
      .sort()
      .reverse()
      .map((name) => ({
        name,
        size: statSync(join(backupDir, name)).size,
        ts: name.replace(/^(plivora_|qv_)/, "").replace(".db", ""),
      }));
  }

  function copyTo(name: string): Promise<void> {
    return inTurn(() => copyLibrary(db, backupDir, name));
  }
}

/** A copy gets its name only when it is whole, so an interrupted one never passes for a backup. */
async function copyLibrary(db: Database, backupDir: string, name: string): Promise<void> {
  const destination = join(backupDir, name);
  if (existsSync(destination)) throw new Error(`A backup named ${name} exists already.`);
  removeUnfinishedCopies(backupDir);
  const partial = `${destination}.partial`;
  // Only this very connection sees a library in memory; any other is copied in a thread, while requests go on.
  if (db.memory) vacuumBackup(db, partial);
  else await copyInThread("copyLibrary", db.name, partial);
  await renameWhenFree(partial, destination);
  await syncFolders([backupDir]); // after a power failure it would pass for an unfinished one
}

function removeUnfinishedCopies(backupDir: string): void {
  for (const unfinished of readdirSync(backupDir).filter((name) => UNFINISHED_COPY.test(name))) {
    removeWhenFree(join(backupDir, unfinished));
  }
}

/** Copies of days to come were made before the others, when the clock was ahead. */
function removeOldDailyCopies(backupDir: string, justMade: string): void {
  const names = readdirSync(backupDir)
    .filter((name) => DAILY_COPY.test(name))
    .sort()
    .reverse();
  const newestFirst = [...names.filter((name) => name < justMade), ...names.filter((name) => name > justMade)];
  for (const name of newestFirst.slice(KEPT_DAILY_COPIES - 1)) {
    try {
      removeWhenFree(join(backupDir, name));
    } catch {
      // Still open somewhere: the next daily copy tries again.
    }
  }
}
