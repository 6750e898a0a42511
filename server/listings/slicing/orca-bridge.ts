import { createHash } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, truncateSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { writeJsonFile } from "../../files/json-file.ts";
import { type GcodeMetadata, parseGcodeMetadata } from "./gcode-metadata.ts";
import { programOf, type SlicerInfo } from "./slicer-detection.ts";
import { runSlicerProgram } from "./slicer-run.ts";

interface SliceOptions {
  slicer: SlicerInfo;
  cacheDir?: string;
  /** In seconds. */
  timeout?: number;
  /** Settings to load: the first is for Bambu Studio, the others for the other slicers. */
  profileDir?: string;
  printerProfile?: string;
  filamentProfile?: string;
  processProfile?: string;
}

interface SliceResult extends GcodeMetadata {
  printer: string;
  slicer: string | null;
  source: "cli";
  accuracy: "±1%";
  slicedAt: string;
  modelFile: string;
  /** Present when the model was sliced earlier. */
  cached?: true;
}

/** Lies in the working folder. */
const CACHE_FOLDER = ".slice-cache";
const DAY_MS = 86_400_000;

/** Slices a model with an installed slicer, or answers what that gave the last time; null when the slicer doesn't manage. */
export async function sliceAndGetWeight(modelPath: string, options: SliceOptions): Promise<SliceResult | null> {
  const { slicer, cacheDir = resolve(CACHE_FOLDER), printerProfile } = options;
  if (!slicer.path) return null;
  const entry = join(cacheDir, `${hashFile(modelPath)}.json`);
  const known = readEntry(entry);
  if (known) return { ...known, cached: true };
  const gcode = await runSlicer(modelPath, options);
  if (!gcode) return null;
  const result: SliceResult = {
    ...parseGcodeMetadata(gcode),
    printer: printerProfile || "auto",
    slicer: slicer.version,
    source: "cli",
    accuracy: "±1%",
    slicedAt: new Date().toISOString(),
    modelFile: basename(modelPath),
  };
  storeEntry(entry, result);
  return result;
}

export function listCachedResults(cacheDir = resolve(CACHE_FOLDER)): SliceResult[] {
  return listEntries(cacheDir).flatMap((entry) => readEntry(entry) ?? []);
}

/** Empties the results that are older than that and answers how many such there are. */
export function cleanCache(cacheDir = resolve(CACHE_FOLDER), maxAgeDays = 30): number {
  try {
    const oldest = Date.now() - maxAgeDays * DAY_MS;
    const old = listEntries(cacheDir).filter((entry) => statSync(entry).mtimeMs < oldest);
    for (const entry of old) emptyEntry(entry);
    return old.length;
  } catch {
    return 0; // results that can't be cleaned now will be old later, too
  }
}

function emptyEntry(path: string): void {
  try {
    truncateSync(path);
  } catch {
    // One that can't be emptied keeps none of the others.
  }
}

/** The same for a model until its file changes, whatever slices it. */
function hashFile(modelPath: string): string {
  try {
    const { size, mtimeMs } = statSync(modelPath);
    return createHash("sha1").update(`${modelPath}:${size}:${mtimeMs}`).digest("hex").slice(0, 16);
  } catch {
    return `unknown-${Date.now()}`;
  }
}

function listEntries(cacheDir: string): string[] {
  if (!existsSync(cacheDir)) return [];
  return readdirSync(cacheDir)
    .filter((name) => name.endsWith(".json"))
    .map((name) => join(cacheDir, name));
}

/** Null also for an emptied entry and for one that was damaged: the model is then sliced anew. */
function readEntry(path: string): SliceResult | null {
  try {
    const entry: unknown = JSON.parse(readFileSync(path, "utf8"));
    return isPlainRecord(entry) ? (entry as unknown as SliceResult) : null;
  } catch {
    return null;
  }
}

function storeEntry(path: string, result: SliceResult): void {
  try {
    mkdirSync(dirname(path), { recursive: true });
    writeJsonFile(path, result);
  } catch (error) {
    console.warn("[orca-bridge] 缓存写入失败:", (error as Error).message);
  }
}

/** Answers where the slicer has put its G-code, or null. The folder stays, as the user may want the print itself. */
async function runSlicer(modelPath: string, options: SliceOptions): Promise<string | null> {
  const { slicer, timeout = 120 } = options;
  const workFolder = mkdtempSync(join(tmpdir(), `slice-${Date.now()}-`));
  const args = [...COMMAND_LINES[slicer.type](workFolder, options), resolve(modelPath)];
  try {
    const run = await runSlicerProgram(programOf(slicer), args, { timeoutMs: timeout * 1000, workFolder });
    const gcode = run && findGcodeOutput(workFolder);
    if (run && !gcode) {
      const { exitCode, messages } = run;
      console.warn(`[orca-bridge] 切片完成但无gcode输出 code=${exitCode} stderr=${messages.slice(0, 200)}`);
    }
    return gcode;
  } catch (error) {
    console.warn("[orca-bridge] 切片器启动失败:", (error as Error).message);
    return null;
  }
}

/** The model comes last on each of them. */
const COMMAND_LINES: Record<SlicerInfo["type"], (workFolder: string, options: SliceOptions) => string[]> = {
  bambu: (workFolder, { profileDir }) => [
    ...["--slice", "0", "--outputdir", workFolder, "--no-check"],
    ...option("--load-settings", profileDir),
  ],
  orca: (workFolder, { printerProfile, filamentProfile, processProfile }) => [
    ...["--slice", "0", "--outputdir", workFolder],
    ...option("--load-settings", printerProfile),
    ...option("--load-filaments", filamentProfile),
    ...option("--load-settings", processProfile),
    "--no-check",
  ],
  prusa: (workFolder, { printerProfile, filamentProfile, processProfile }) => [
    ...["--export-gcode", "--output", workFolder],
    ...[printerProfile, filamentProfile, processProfile].flatMap((profile) => option("--load", profile)),
    // It takes settings out of 3MF files, too: a stranger's could name programs to run, and files to write over.
    ...["--post-process", "", "--output-filename-format", ""],
  ],
};

function option(name: string, value: string | undefined): string[] {
  return value ? [name, value] : [];
}

/** Slicers name their output after the model, after the plate, or put it into a folder of its own. */
function findGcodeOutput(workFolder: string): string | null {
  const entries = readdirSync(workFolder, { withFileTypes: true });
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
  const names = entries.map(({ name }) => name);
  const inFolders = folders.flatMap((folder) =>
    readdirSync(join(workFolder, folder)).map((name) => join(folder, name)),
  );
  const found =
    names.find((name) => /\.gcode\.3mf$/i.test(name)) ??
    [...names, ...inFolders].find((name) => /\.gcode$/i.test(name));
  return found ? join(workFolder, found) : null;
}
