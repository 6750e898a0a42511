import { rm, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { extToType } from "../../../common/asset-types.ts";
import { mainEntry } from "../../../common/main-file.ts";
import type { oneAtATime } from "../../../common/one-at-a-time.ts";
import { sourceChanged } from "../../files/file-copy.ts";
import { type FileState, findWritten } from "../../files/file-state.ts";
import type { AtomicImportWriter } from "../../files/import-atomic-writer.ts";
import type { FileThread } from "../../files/ordered-copies.ts";
import { failureReason } from "../private-text.ts";
import { type ArchiveMember, archiveEntries, findArchiveCover, listArchiveMembers } from "./archive-members.ts";
import { extract3mfThumb, MAX_INLINE_ARCHIVE_INSPECTION_BYTES } from "./cover-choice.ts";
import { type PathReservations, planManagedRelativePath } from "./folder-copy-layout.ts";
import { extensionOf } from "./folder-inventory.ts";
import type { FolderUnit } from "./folder-units.ts";
import { read3mfDescription, type ThreeMfDescription } from "./threemf-description.ts";
import { isTooLargeToPreview, type UnitFileEntry, type UnitFiles } from "./unit-files.ts";

/** Where the files of a new asset go. */
interface AssetPlace {
  id: string;
  /** The name of the asset's folder. */
  folder: string;
  writer: AtomicImportWriter;
  dirs: { downloads: string; covers: string };
}

export interface CopySteps {
  copyFiles: FileThread["copyFiles"];
  /** Several units are copied side by side, but archives need memory: only one at a time is looked into. */
  inspectInTurn: ReturnType<typeof oneAtATime>;
}

interface Copy {
  entry: UnitFileEntry & { localName: string };
  /** Where it waits until the asset is complete. */
  path: string;
}

interface Findings extends ThreeMfDescription {
  picture: Buffer | null;
}

/** The page looks for a cover of this name in the asset's folder, and for every other one in the covers folder. */
const FOLDER_COVER = "cover.png";

const NOTHING_FOUND = { members: null, cover: null, tags: [], notes: "" };

export const copyFailed = (path: string, cause: unknown) =>
  new Error(`Failed to copy ${basename(path)} into the local library: ${failureReason(cause as Error)}`, { cause });

/**
 * Copies a unit's files into the new asset's folder, where the writer keeps them until its commit. A file may be copied
 * between two steps of the program that saves it: it fails when one of them isn't any more in the given state.
 */
export async function copyUnitFiles(
  place: AssetPlace,
  unit: FolderUnit,
  steps: CopySteps,
  states: readonly (FileState | null)[],
): Promise<UnitFiles> {
  const files = await copyAsTheyAre(place, unit, steps);
  const changed = await findWritten(unit.filePaths, states);
  if (changed) throw copyFailed(changed, sourceChanged());
  return files;
}

async function copyAsTheyAre(place: AssetPlace, unit: FolderUnit, steps: CopySteps): Promise<UnitFiles> {
  const folderPath = join(place.dirs.downloads, place.folder);
  const staged = place.writer.stageDirectory(folderPath);
  const copies = await copyFiles(staged, unit, steps.copyFiles);
  const files = copies.map(({ entry }) => entry);
  const main = copies[files.indexOf(mainEntry(files)!)]!;
  const mainPath = join(folderPath, main.entry.localName);
  const isArchive = unit.sourceKind === "archive";
  const hasPackages = copies.some(({ path }) => ["zip", "3mf"].includes(extensionOf(path)));
  const { members, cover, tags, notes } = hasPackages ? await steps.inspectInTurn(inspect) : NOTHING_FOUND;
  return {
    folder: place.folder,
    entries: isArchive ? archiveEntries(main.entry, members) : files,
    firstPath: copies[0]!.path,
    mainPath,
    isTooLargeToPreview: isTooLargeToPreview(main.entry, members),
    cover,
    tags,
    notes,
  };

  async function inspect() {
    const members =
      extensionOf(mainPath) === "zip" ? await listArchiveMembers(main.path, main.entry.size, mainPath) : null;
    const { picture, ...text } = isArchive ? await searchArchive(members) : await searchThreeMf(copies);
    return { members, cover: picture && (await storeCover(place, staged, copies, picture)), ...text };
  }
}

async function copyFiles(
  staged: string,
  { filePaths, sourceRoot }: FolderUnit,
  copyAll: CopySteps["copyFiles"],
): Promise<Copy[]> {
  const reservations: PathReservations = new Map();
  const copies = filePaths.map((sourcePath) => {
    const place = planPlace(sourceRoot, sourcePath, reservations);
    return { ...place, sourcePath, destinationPath: join(staged, place.localName) };
  });
  const { sizesBytes, failure } = await copyAll(copies);
  if (failure) throw copyFailed(filePaths[sizesBytes.length]!, failure);
  return copies.map(({ sourcePath, destinationPath: path, ...place }, index) => {
    const name = basename(sourcePath);
    const entry = { name, ...place, size: sizesBytes[index]!, type: extToType(name), downloaded: true };
    return { entry, path };
  });
}

function planPlace(sourceRoot: string, source: string, reservations: PathReservations) {
  try {
    const { relativePath: localName, sourceRelativePath } = planManagedRelativePath(sourceRoot, source, reservations);
    return { localName, sourceRelativePath };
  } catch (error) {
    throw copyFailed(source, error);
  }
}

async function searchArchive(members: readonly ArchiveMember[] | null): Promise<Findings> {
  return { picture: members && (await findArchiveCover(members)), tags: [], notes: "" };
}

/** Looks into one 3MF file after the other until one has a picture. */
async function searchThreeMf(copies: readonly Copy[]): Promise<Findings> {
  const found: Findings = { picture: null, tags: [], notes: "" };
  for (const { path, entry } of copies) {
    if (found.picture) break;
    if (extensionOf(path) !== "3mf" || entry.size > MAX_INLINE_ARCHIVE_INSPECTION_BYTES) continue;
    found.picture = await extract3mfThumb(path);
    const { tags, notes } = await read3mfDescription(path).catch(() => ({ tags: [], notes: "" })); // may be damaged
    found.tags.push(...tags);
    found.notes ||= notes;
  }
  return found;
}

/** Answers the cover's name; null when it can't be written, since an asset does without. */
async function storeCover(
  { id, writer, dirs }: AssetPlace,
  staged: string,
  copies: readonly Copy[],
  picture: Buffer,
): Promise<string | null> {
  // A file of the user's that bears the name stays what it is, in any letter case: many volumes don't tell them apart.
  const isTaken = copies.some(({ entry }) => entry.localName.toLowerCase() === FOLDER_COVER);
  const name = isTaken ? `${id}.png` : FOLDER_COVER;
  const outside = join(dirs.covers, name);
  const path = isTaken ? writer.stageFile(outside) : join(staged, name);
  try {
    await writeFile(path, picture);
    return name;
  } catch {
    writer.discard(outside);
    await rm(path, { force: true });
    return null;
  }
}
