/*
 * Runs the slicing bridge against small shell scripts that stand in for slicers, so real
 * processes, files and cache entries are involved. Each script answers a call for help, or logs
 * its arguments and runs the slicing command it was given. The tests then compare the result, the
 * log and the cache folder. They cover detection, command lines, failures, cleaning and the
 * analysis built on top, and they need a POSIX shell.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, statSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { setEnvironment } from "../../../testing/environment.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { boxStl } from "../../../testing/model-files.ts";
import { analyzeModel } from "../analysis/model-analyzer.ts";
import { cleanCache, listCachedResults, sliceAndGetWeight } from "./orca-bridge.ts";
import { detectSlicer, type SlicerInfo } from "./slicer-detection.ts";

/** Slicers and threads start slowly on a busy machine. */
const UNHURRIED = { timeout: 300_000 };

/**
 * Read as 7.3 g after rounding, 3600 + 300 = 3900 seconds, and with support. It names only a
 * total, so the extruder list stays empty.
 */
const GCODE = "; total filament used [g] = 7.25\n; estimated printing time = 1h 5m\n; support_material = 1\n";
/**
 * Goes to stderr, as the version is sought in both outputs. The match ends before "+UNKNOWN",
 * which leaves "PrusaSlicer 2.5.0".
 */
const HELP = "echo 'PrusaSlicer-2.5.0+UNKNOWN based on Slic3r' >&2";
/** The slicer's working folder is also the one for its output. */
const SLICE = `printf '${GCODE.replaceAll("\n", "\\n")}' > "$out/plate_1.gcode"`;
const DAY_SECONDS = 86_400;

// Keeps expected warnings out of the test output and lets tests look them up. The restoring also
// undoes other spies a test sets, such as the one on the working folder.
beforeEach(() => {
  vi.spyOn(console, "warn").mockReturnValue();
  onTestFinished(() => void vi.restoreAllMocks());
});

/** A model, and a slicer that notes how it is called. */
function installSlicer(name = "prusa-slicer", slice = SLICE) {
  const folder = createTestFolder();
  onTestFinished(setEnvironment({ TMPDIR: folder })); // where slicers leave their output
  const model = putFile(join(folder, "box.stl"), boxStl([10, 20, 30]));
  // Gets one line per slicing call. The script leaves before this for --help, so detection isn't
  // counted.
  const runs = join(folder, "runs");
  const script = `#!/bin/sh
if [ "$1" = --help ]; then ${HELP}; exit; fi
out="$PWD"
echo "$*" >> "${runs}"
${slice}`;
  // The file name matters to detection, which guesses the slicer's type from the path.
  const path = putFile(join(folder, name), script);
  chmodSync(path, 0o755);
  return { folder, model, path, cacheDir: join(folder, "cache"), listRuns };

  function listRuns(): string[] {
    // Without this check a slicer that was never called would fail the test on a missing file.
    return existsSync(runs) ? readFileSync(runs, "utf8").trim().split("\n") : [];
  }
}

test("an installed slicer is known by its help, and a model is sliced once until it changes", UNHURRIED, async () => {
  const { path, model, cacheDir, listRuns } = installSlicer();
  const slicer = (await detectSlicer(path))!;
  expect(slicer).toEqual({ type: "prusa", path, version: "PrusaSlicer 2.5.0" });
  const slice = () => sliceAndGetWeight(model, { slicer, cacheDir, printerProfile: "p.ini", processProfile: "q.ini" });
  const first = await slice();
  expect(first).toEqual({
    grams: 7.3,
    seconds: 3900,
    filamentUsed: [],
    supportUsed: true,
    printer: "p.ini",
    slicer: "PrusaSlicer 2.5.0",
    source: "cli",
    accuracy: "±1%",
    slicedAt: expect.any(String),
    modelFile: "box.stl",
  });
  // The mark is added when an entry is read and isn't stored, so the list below shows the result
  // without it.
  expect(await slice()).toEqual({ ...first, cached: true });
  expect(listCachedResults(cacheDir)).toEqual([first]);
  // The double blanks are the empty values of the last two options, which "$*" joins like any
  // other argument. A single line also proves that the second call didn't start the slicer.
  expect(listRuns()).toEqual([
    expect.stringMatching(
      /^--export-gcode --output \/.*slice-\d+-\w{6} --load p\.ini --load q\.ini --post-process {2}--output-filename-format {2}\/.*\/box\.stl$/,
    ),
  ]);
  // The cache key is made of path, size and modification time, so a new time alone is enough for a
  // fresh run.
  utimesSync(model, 1, 1);
  expect(await slice()).not.toHaveProperty("cached");
  expect(listRuns()).toHaveLength(2);
});

const COMMAND_LINES = {
  orca: /^--slice 0 --outputdir (\S+) --load-settings printer --load-filaments pla --no-check \S+box.stl$/,
  bambu: /^--slice 0 --outputdir (\S+) --no-check --load-settings profiles \S+box.stl$/,
};
for (const [type, commandLine] of Object.entries(COMMAND_LINES)) {
  test(`${type} is called its own way, and may put its output into a folder`, async () => {
    // The G-code lies one folder deeper and the script ends with code 3: output that exists
    // counts, whatever the exit code.
    const { model, path, cacheDir, listRuns } = installSlicer(type, `mkdir "$out/a"; out="$out/a"; ${SLICE}; exit 3`);
    const slicer = { type, path, version: null } as SlicerInfo;
    const profiles = { profileDir: "profiles", printerProfile: "printer", filamentProfile: "pla" };
    expect(await sliceAndGetWeight(model, { slicer, cacheDir, ...profiles })).toMatchObject({ grams: 7.3 });
    expect(listRuns()).toEqual([expect.stringMatching(commandLine)]);
  });
}

test("a slicer that fails or hangs gives no result, and says why", UNHURRIED, async () => {
  const { model, path, cacheDir } = installSlicer("orca", "echo 'no room' >&2; exit 1");
  const slicer: SlicerInfo = { type: "orca", path, version: null };
  // Each failure has its own path: a run without G-code, a program that can't be started, and one
  // that exceeds its time. The same model can be used throughout because failures aren't cached.
  expect(await sliceAndGetWeight(model, { slicer, cacheDir })).toBeNull();
  expect(console.warn).toHaveBeenCalledWith("[orca-bridge] 切片完成但无gcode输出 code=1 stderr=no room\n");
  expect(await sliceAndGetWeight(model, { slicer: { ...slicer, path: `${path}-gone` }, cacheDir })).toBeNull();
  expect(console.warn).toHaveBeenCalledWith("[orca-bridge] 切片器启动失败:", expect.stringContaining("ENOENT"));
  // With exec the shell becomes the sleeping process, so stopping the slicer leaves no child
  // behind.
  const hanging = installSlicer("orca", "exec sleep 600");
  // The timeout is in seconds, so this is 200 ms.
  const patience = { slicer: { ...slicer, path: hanging.path }, cacheDir, timeout: 0.2 };
  expect(await sliceAndGetWeight(model, patience)).toBeNull();
  expect(listCachedResults(cacheDir)).toEqual([]);
});

test("old results are emptied, and such a model is sliced anew", UNHURRIED, async () => {
  const { model, path, cacheDir, listRuns } = installSlicer();
  const slicer: SlicerInfo = { type: "prusa", path, version: null };
  await sliceAndGetWeight(model, { slicer, cacheDir });
  expect(cleanCache(cacheDir)).toBe(0);
  const entry = join(cacheDir, readdirSync(cacheDir)[0]!);
  // One day past the default limit of 30. The division is needed because utimesSync takes seconds.
  const monthAgo = Date.now() / 1000 - 31 * DAY_SECONDS;
  utimesSync(entry, monthAgo, monthAgo);
  const stubborn = join(cacheDir, "0.json"); // a folder can't be emptied, which must not keep the others
  mkdirSync(stubborn);
  utimesSync(stubborn, monthAgo, monthAgo);
  // The count is of old entries, so the folder is in it although it can't be emptied. Neither
  // shows up in the list, since an empty file isn't JSON and a folder can't be read as a file.
  expect([cleanCache(cacheDir), statSync(entry).size, listCachedResults(cacheDir)]).toEqual([2, 0, []]);
  await sliceAndGetWeight(model, { slicer, cacheDir });
  // The model hasn't changed, so its new result goes into the emptied file under the same name.
  expect([listRuns().length, listCachedResults(cacheDir).length]).toEqual([2, 1]);
  expect(cleanCache(join(cacheDir, "gone"))).toBe(0);
});

/**
 * Uses up the file handles before it looks for a slicer. The wait for setImmediate gives a late
 * error event time to end the process before the last line is printed. The import is relative to
 * the folder the tests run in and needs the dist folder there.
 */
const DETECT_WITHOUT_FILES = `
  import { openSync } from "node:fs";
  import { detectSlicer } from "./dist/server/listings/slicing/slicer-detection.js";

  try {
    for (;;) openSync(process.execPath);
  } catch {}
  const { version } = await detectSlicer(process.execPath);
  await new Promise(setImmediate);
  console.log("goes on", version);
`;
test("a slicer that can't be started, since too many files are open, doesn't end the server", () => {
  // The limit holds only for this shell and the Node.js process that replaces it, not for the test
  // runner. After -c, the first argument becomes $0 and the second $1.
  const command = 'ulimit -n 100 && exec "$0" --input-type=module -e "$1"';
  const output = execFileSync("sh", ["-c", command, process.execPath, DETECT_WITHOUT_FILES], { encoding: "utf8" });
  expect(output).toBe("goes on null\n");
});

test("an analysis asks the slicer when it may, and goes on without its answer", UNHURRIED, async () => {
  const { folder, model, path } = installSlicer();
  // The default cache folder is resolved against the working folder, so this keeps its entries
  // inside the test's own folder.
  vi.spyOn(process, "cwd").mockReturnValue(folder);
  const slicer: SlicerInfo = { type: "prusa", path, version: "PrusaSlicer 2.5.0" };
  expect(await analyzeModel(model, { useCli: true, slicer })).toMatchObject({
    source: "cli",
    weight: { grams: 7.3, accuracy: "±1%", slicer: "PrusaSlicer 2.5.0" },
    dimensions: { x: 10, y: 20, z: 30 },
    support: { needed: true, level: "medium", grams: 0 },
    printTime: { seconds: 3900 },
    triangles: 12,
    cached: false,
  });
  expect(await analyzeModel(model, { useCli: true, slicer })).toMatchObject({ cached: true });
  // A lone semicolon is G-code without a weight, which parses to 0 grams. The analysis then falls
  // back on the model's geometry.
  const weightless = installSlicer("prusa", `printf ';' > "$out/a.gcode"`);
  const without = { useCli: true, slicer: { ...slicer, path: weightless.path } };
  expect(await analyzeModel(weightless.model, without)).toMatchObject({ source: "geometry_stl" });
});
