import { randomUUID } from "node:crypto";
import { createWriteStream } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { removeWhenFree } from "../../files/held-files.ts";

/** A package that lies on the disk as long as the import needs it. */
export interface StagedPackage {
  id: string;
  filePath: string;
  remove(): Promise<void>;
}

/** Writes a package into a folder of its own; one that doesn't arrive whole leaves nothing. */
export async function stagePackage(
  dataDir: string,
  content: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
): Promise<StagedPackage> {
  const id = randomUUID();
  const folder = join(stagingFolder(dataDir), id);
  const filePath = join(folder, "source.productpack");
  // What can't be removed now goes with the next start.
  const remove = () => rm(folder, { recursive: true, force: true }).catch(() => {});
  try {
    await mkdir(folder, { recursive: true });
    await pipeline(content, createWriteStream(filePath, { flags: "wx" }));
  } catch (error) {
    await remove();
    throw error;
  }
  return { id, filePath, remove };
}

/** Keeps a package on the disk for as long as the work with it takes. */
export async function withStagedPackage<Result>(
  dataDir: string,
  content: Iterable<Uint8Array>,
  work: (filePath: string) => Promise<Result>,
): Promise<Result> {
  const { filePath, remove } = await stagePackage(dataDir, content);
  try {
    return await work(filePath);
  } finally {
    await remove();
  }
}

/** Takes away what the previous process has staged: nobody can ask for it any more. Due before any import. */
export function removeStagedPackages(dataDir: string): void {
  try {
    removeWhenFree(stagingFolder(dataDir), { recursive: true });
  } catch (error) {
    console.warn("[productpack] Staged packages could not be removed:", (error as Error).message);
  }
}

function stagingFolder(dataDir: string): string {
  return join(dataDir, "import-staging", "productpack");
}
