import { createHash } from "node:crypto";
import { open } from "node:fs/promises";
import { DAMAGED_ENTRY } from "../../files/archive-on-disk.ts";
import type { StreamedEntry } from "../../files/archive-reader.ts";
import type { createProductPackExpansionBudget } from "./expansion-budget.ts";
import type { ContentChecksum } from "./package-checksums.ts";
import type { ProductPackAsset } from "./package-contents.ts";
import { checksumMismatch } from "./package-refusal.ts";

interface PackedFile extends Pick<ProductPackAsset, "name" | "expectedSha256"> {
  entry: StreamedEntry;
  budget: Pick<ReturnType<typeof createProductPackExpansionBudget>, "consume">;
}

/** Unpacks a file of a package and answers its digest. Refuses one that is damaged, or not the one that was packed. */
export async function hashProductPackEntry(
  { name, expectedSha256, entry, budget }: PackedFile,
  take: (piece: Buffer) => unknown = () => {},
): Promise<ContentChecksum> {
  const hash = createHash("sha256");
  let bytes = 0;
  let isDamaged = false;
  try {
    for await (const piece of entry.stream()) {
      budget.consume(name, piece.length, entry.compressedBytes);
      hash.update(piece);
      bytes += piece.length;
      await take(piece);
    }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== DAMAGED_ENTRY) throw error;
    isDamaged = true;
  }
  const sha256 = hash.digest("hex");
  if (isDamaged || (expectedSha256 && expectedSha256 !== sha256)) {
    throw checksumMismatch({ entryName: name, expected: expectedSha256, actual: sha256 });
  }
  return { sha256, bytes };
}

/** The same, and writes the content into a new file. What was written before a failure stays. */
export async function extractProductPackEntry(file: PackedFile, destinationPath: string): Promise<ContentChecksum> {
  const destination = await open(destinationPath, "wx");
  try {
    return await hashProductPackEntry(file, (piece) => destination.writeFile(piece));
  } finally {
    await destination.close();
  }
}
