import { entryNameOf } from "../../../common/archive-address.ts";
import { openArchive, openLargeArchive } from "../../files/archive-reader.ts";
import { extensionOf } from "./folder-inventory.ts";

/** The folder import opens archives up to this size only. Larger ones are copied whole, without a look inside. */
export const MAX_INLINE_ARCHIVE_INSPECTION_BYTES = 50 * 1024 * 1024;

/** A member of an archive, as the import lists it. */
interface ArchiveImage {
  name: string;
  /** The archive's path, "::" and the member's path in it. */
  archivePath?: string | null;
  size: number;
}

const PICTURES = ["jpg", "jpeg", "png", "webp"];

const SIZE_SCORES = [
  { overBytes: 500_000, score: 60 },
  { overBytes: 100_000, score: 30 },
  { overBytes: 20_000, score: 10 },
];

/** Where slicers put the picture of a whole plate, the best one first. */
const THUMBNAILS = [
  "Auxiliaries/.thumbnails/thumbnail_middle.png",
  "Auxiliaries/.thumbnails/thumbnail_3mf.png",
  "Auxiliaries/.thumbnails/thumbnail_small.png",
  "Metadata/plate_1.png",
];

/** The member that shows best what is in an archive; of equal ones, the first. */
export function chooseCoverImage<Member extends ArchiveImage>(members: readonly Member[]): Member | undefined {
  return members
    .filter(({ name }) => PICTURES.includes(extensionOf(name)))
    .sort((one, other) => scoreCoverImage(other) - scoreCoverImage(one))[0];
}

export function scoreCoverImage({ name, archivePath, size }: ArchiveImage): number {
  const path = (entryNameOf(archivePath) || name).toLowerCase();
  const isNamedCover = /\b(?:thumbnail|preview|cover|thumb)\b/.test(path);
  const sizeScore = SIZE_SCORES.find(({ overBytes }) => size > overBytes)?.score ?? 0;
  return (isNamedCover ? 100 : 0) + sizeScore + (/\.(?:jpe?g|png)$/.test(path) ? 10 : 0);
}

/** The picture that a slicer has put into a 3MF file, given by its path or its bytes; null when there is none. */
export async function extract3mfThumb(source: string | Uint8Array): Promise<Buffer | null> {
  if (typeof source === "string" && extensionOf(source) !== "3mf") return null;
  try {
    const archive = typeof source === "string" ? await openLargeArchive(source) : openArchive(source);
    const thumbnail = THUMBNAILS.map((name) => archive.find(name)).find((entry) => entry);
    return (await thumbnail?.read(MAX_INLINE_ARCHIVE_INSPECTION_BYTES)) ?? null;
  } catch {
    return null; // a damaged package has no picture to show either
  }
}
