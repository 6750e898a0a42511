import { mkdir } from "node:fs/promises";
import { join, parse } from "node:path";
import type { ChosenFile, LocalFileImportProgress } from "../../common/desktop-records.ts";
import { createDistinctNames } from "../../server/files/free-name.ts";
import { copiedPercent } from "./copied-percent.ts";
import type { LocalImportRequest } from "./local-import-request.ts";
import { copyLocalImportFile, preparationCancelled } from "./staged-copy.ts";
import { safeImportTicketName } from "./staging-name.ts";

type StagingProgress = Pick<LocalFileImportProgress, "filename" | "bytes" | "files" | "percent">;

/** A new collection is named after the folder that is imported. */
const IMPORT_FOLDER = "Imported files";

/** Copies files into a folder below `staging` that the server can import, and answers that folder. */
export async function stageChosenFiles(
  staging: string,
  files: readonly ChosenFile[],
  { mode, name }: Pick<LocalImportRequest, "mode" | "name">,
  { signal, onProgress }: { signal: AbortSignal; onProgress: (progress: StagingProgress) => void },
): Promise<string> {
  const importFolder = join(staging, IMPORT_FOLDER);
  // A folder in the imported one becomes one asset, a file in it an asset of its own.
  const target = mode === "attach" ? join(importFolder, projectFolderName(name, files[0]!)) : importFolder;
  await mkdir(target, { recursive: true });

  const totalBytes = files.reduce((sum, { size }) => sum + size, 0);
  const nameCopy = createDistinctNames((stem, number) => `${stem} (${number})`);
  let bytes = 0;
  for (const [index, file] of files.entries()) {
    if (signal.aborted) throw preparationCancelled();
    await copyLocalImportFile(file.path, join(target, nameCopy(safeImportTicketName(file.name))), {
      signal,
      onProgress: (chunkBytes) => {
        bytes += chunkBytes;
        onProgress({ filename: file.name, bytes, files: index, percent: copiedPercent(bytes, totalBytes) });
      },
    });
  }
  return importFolder;
}

/** The page shows it in the plan, and the import looks for assets of that name. */
function projectFolderName(name: string, firstFile: ChosenFile): string {
  if (!name) return parse(safeImportTicketName(firstFile.name)).name;
  return safeImportTicketName(name.replace(/[:/\\]/g, "_")); // no path: "Lamp 1/2" isn't called "2"
}
