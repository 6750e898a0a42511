import { lstatSync, realpathSync, renameSync, statSync } from "node:fs";
import { join } from "node:path";
import { isReallyWithin } from "../../server/files/contained-path.ts";
import { freeNameWithNumber } from "../../server/files/free-name.ts";
import { measureFreeSpace } from "../../server/files/free-space.ts";
import type { DesktopFolders } from "../file-grants.ts";
import { EXPORT_MANIFEST, type ExportPlan } from "./export-plan.ts";

export interface ExportSpace {
  requiredBytes: number;
  availableBytes: number | null;
}

const SPARE_BYTES = 16 * 1024 * 1024;

const notAFolder = () =>
  Object.assign(new Error("Export destination is not a directory"), { code: "EXPORT_DESTINATION_INVALID" });
const insideLibrary = () =>
  Object.assign(new Error("Choose a destination outside the managed library"), {
    code: "EXPORT_DESTINATION_INSIDE_LIBRARY",
  });
export const overwriteUnconfirmed = () =>
  Object.assign(new Error("Overwrite requires explicit confirmation"), {
    code: "EXPORT_OVERWRITE_CONFIRMATION_REQUIRED",
  });

/** Exports go to any folder but those in which the library keeps its files. */
export function requireExportDestination(destination: string, folders: DesktopFolders): void {
  if (!statSync(destination).isDirectory()) throw notAFolder();
  if (managedFolders(folders).some((managed) => isReallyWithin(managed, destination))) throw insideLibrary();
}

/** Nothing of the library may go, whatever the user agrees to: neither its folders nor what lies beside them. */
export function requireReplaceable(destination: string, name: string, folders: DesktopFolders): void {
  const target = join(destination, name);
  const isInDataFolder = realpathSync.native(destination) === realpathSync.native(folders.data);
  const holdsLibrary = managedFolders(folders).some((managed) => isReallyWithin(target, managed));
  if (isInDataFolder || holdsLibrary) throw insideLibrary();
}

export function isTaken(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined; // also a link that leads nowhere
}

/** Whether a folder is an export of ours: any other of that name may hold the very files that were imported. */
export function isExport(path: string): boolean {
  return isTaken(join(path, EXPORT_MANIFEST));
}

/** A name that nothing in the folder has, made of the wanted one. */
export function freeNameIn(destination: string, name: string): string {
  return freeNameWithNumber(name, (candidate) => isTaken(join(destination, candidate)));
}

/** How much must be free for an export, and how much is; null when that can't be told. */
export async function measureExportSpace(destination: string, totalBytes: number): Promise<ExportSpace> {
  const requiredBytes = Math.ceil(totalBytes * 1.05) + SPARE_BYTES;
  return { requiredBytes, availableBytes: await measureFreeSpace(destination) };
}

export function isShort({ requiredBytes, availableBytes }: ExportSpace): boolean {
  return availableBytes !== null && availableBytes < requiredBytes;
}

/**
 * Gives a complete export its place, and answers it; null when something has it and is to stay. What the export replaces
 * is moved to `backup` first.
 */
export function publishExport(
  staging: string,
  { destination, plan, isWhole, backup, folders }: PublishOptions,
): string | null {
  const { conflictPolicy, scopeLabel, overwriteConfirmed } = plan;
  const isReplaceable = isWhole && isExport(join(destination, scopeLabel));
  const name =
    conflictPolicy === "rename" || (conflictPolicy === "overwrite" && !isReplaceable)
      ? freeNameIn(destination, scopeLabel)
      : scopeLabel;
  const target = join(destination, name);
  if (isTaken(target)) {
    if (conflictPolicy === "skip") return null;
    if (!overwriteConfirmed) throw overwriteUnconfirmed();
    requireReplaceable(destination, name, folders);
    renameSync(target, backup);
  }
  renameSync(staging, target);
  return target;
}

interface PublishOptions {
  destination: string;
  plan: ExportPlan;
  /** Only a whole export may take the place of an older one. */
  isWhole: boolean;
  backup: string;
  folders: DesktopFolders;
}

function managedFolders({ downloads, covers, images, metadata }: DesktopFolders): string[] {
  return [downloads, covers, images, metadata];
}
