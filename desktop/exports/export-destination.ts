import { lstatSync, statSync } from "node:fs";
import { join } from "node:path";
import { isReallyWithin, realPathOf } from "../../server/files/contained-path.ts";
import { freeNameWithNumber } from "../../server/files/free-name.ts";
import { measureFreeSpace } from "../../server/files/free-space.ts";
import { renameWhenFreeSync } from "../../server/files/held-files.ts";
import type { DesktopFolders } from "../file-grants.ts";
import type { ExportPlan } from "./export-plan.ts";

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
  const isInDataFolder = realPathOf(destination) === realPathOf(folders.data);
  const holdsLibrary = managedFolders(folders).some((managed) => isReallyWithin(target, managed));
  if (isInDataFolder || holdsLibrary) throw insideLibrary();
}

export function isTaken(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined; // also a link that leads nowhere
}

/** A name that nothing in the folder has, made of the wanted one. */
export function freeNameIn(destination: string, name: string): string {
  return freeNameWithNumber(name, (candidate) => isTaken(join(destination, candidate)));
}

/** What the export's folder is called. It gets another name than wanted when something has that and is to stay. */
export function nameOutput(
  destination: string,
  { conflictPolicy, scopeLabel }: ExportPlan,
  mayReplace: boolean,
): string {
  const keepsName = conflictPolicy === "skip" || (conflictPolicy === "overwrite" && mayReplace);
  return keepsName ? scopeLabel : freeNameIn(destination, scopeLabel);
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
  { destination, plan, mayReplace, backup, folders }: PublishOptions,
): string | null {
  const name = nameOutput(destination, plan, mayReplace);
  const target = join(destination, name);
  if (isTaken(target)) {
    if (plan.conflictPolicy === "skip") return null;
    requireReplaceable(destination, name, folders);
    renameWhenFreeSync(target, backup);
  }
  renameWhenFreeSync(staging, target);
  return target;
}

interface PublishOptions {
  destination: string;
  plan: ExportPlan;
  /** Whether what stands in its place may go, as the user has agreed. */
  mayReplace: boolean;
  backup: string;
  folders: DesktopFolders;
}

function managedFolders({ downloads, covers, images, metadata }: DesktopFolders): string[] {
  return [downloads, covers, images, metadata];
}
