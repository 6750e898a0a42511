/*
 * Runs the composed OCR worker against real child processes and checks what the job row says
 * afterwards. `createTranslator` links the Node executable as the engine and writes a small
 * program as its script; `translate` adds a row, runs one tick and reads the row back. The tests
 * bring in a fault through the script, the engine link, the spawn function or an option. Hanging
 * is tested with fake timers, which jump past the time limit once the child has shown that it
 * runs.
 */
import { type ChildProcessWithoutNullStreams, execFileSync, spawn } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { createReadStream, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { addJobRow, readJobRow } from "../../testing/jobs.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { builtFolder } from "../files/built.ts";
import { createCapabilityRuntime } from "../tasks/capability-runtime.ts";
import type { SpawnFunction } from "./ocr/ocr-process-factory.ts";
import { createOcrTranslationComposition } from "./ocr-translation-composition.ts";

type Options = Parameters<typeof createOcrTranslationComposition>[0];

// Faked timers would otherwise carry over into the next test.
afterEach(() => void vi.useRealTimers());

const TIMEOUT_MS = 300_000;
const FAILED = { status: "failed", error: "OCR translation task failed." };
/**
 * An absolute URL, since the programs that import it lie in a test folder, from where no fixed
 * relative path leads here.
 */
const APPLICATION = new URL("server/workers/ocr-runtime/ocr-application.js", builtFolder);

/** Answers the request in an open file that it found nothing to translate. */
const answer = (input: string) => `
  import { createApplication } from "${APPLICATION}";
  const output = (members) => () => ({ ...members, durationMs: 0 });
  const status = createApplication({
    detect: output({ regions: [] }),
    translate: output({ regions: [] }),
    erase: output({ erasedAssetId: "erased" }),
    layout: output({ outputAssetId: "result" }),
    review: output({ audit: [] }),
    repair: output({ outputAssetId: "result", audit: [] }),
    preview: output({ beforeAssetId: "picture", afterAssetId: "result", comparisonAssetId: "both" }),
  })(${input}, 1);
`;
/**
 * Reads the request from descriptor 0, answers on 1, and ends with the status that the application
 * returned.
 */
const GOOD_PROGRAM = `${answer("0")} process.exit(status);`;

/**
 * Differs from the request of `translate` in its job id alone, so the engine gives a well-formed
 * answer that only the comparison of ids can refuse.
 */
const otherRequest = putFile(
  join(createTestFolder(), "request"),
  '{"version":"0.1.0","jobId":"other","sourceAssetId":"picture","sourceLanguage":"es","targetLanguage":"en"}\n',
);
/**
 * Each is the rest of a program that already has `fs` and `life` and holds the pipe open. The last
 * one opens the pipe again in the shell, because Node doesn't pass its own descriptor on; `sleep`
 * then keeps descriptor 9.
 */
const FAULTS: Record<string, string> = {
  "ends at once": "",
  "fails after its answer": `${answer("0")} process.exit(20);`,
  "writes without end": `for (;;) fs.writeSync(1, "x".repeat(65_536));`,
  "complains without end": `for (;;) fs.writeSync(2, "x".repeat(65_536));`,
  "answers for another job": `${answer(`fs.openSync("${otherRequest}")`)} process.exit(status);`,
  "hangs in a program of its own": `
    import { execFileSync } from "node:child_process";
    execFileSync("sh", ["-c", "exec 9> " + life + "; echo started >&9; exec sleep 600"]);
  `,
};
for (const [what, program] of Object.entries(FAULTS)) {
  test(`the task of an engine that ${what} fails, no process is left, and the next task succeeds`, async () => {
    const { folder, putProgram, translate } = await createTranslator();
    const life = join(folder, "life");
    execFileSync("mkfifo", [life]);
    const processes = createReadStream(life); // it ends with the last process that holds it open
    const allEnded = once(processes, "end");
    putProgram(`import fs from "node:fs"; const life = "${life}"; fs.openSync(life, "w"); ${program}`);
    // Only these two are faked, so the events of processes and streams still arrive by themselves.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    // Only the hanging program writes to the pipe. Its "started" proves that the inner process is
    // there before the time limit passes.
    processes.on("data", () => vi.advanceTimersByTime(TIMEOUT_MS));

    expect(await translate()).toMatchObject(FAILED);
    // This doesn't come while a process that the engine started still holds the pipe, even if the
    // engine itself is gone.
    await allEnded;
    putProgram(GOOD_PROGRAM);
    expect(await translate()).toMatchObject({ status: "done" });
  });
}

test("the task of an engine that is missing fails, and the next one succeeds when it is back", async () => {
  const { enginePath, translate } = await createTranslator();
  // Removes the link, not the Node executable behind it.
  rmSync(enginePath);
  expect(await translate()).toMatchObject(FAILED);
  symlinkSync(process.execPath, enginePath);
  expect(await translate()).toMatchObject({ status: "done" });
});

const HARMFUL: Record<string, SpawnFunction> = {
  "has ended before it could be asked": (_path, _args, options) => {
    const child = spawn("true", { ...options, stdio: "pipe" });
    // Blocks this thread for 200 ms, so that the process is gone before the request is written to
    // it.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
    return child;
  },
  "can't be started, since too many files are open": () => {
    const child = new EventEmitter() as ChildProcessWithoutNullStreams; // it has no streams then
    // Waits for the next tick so that the factory can attach its listener first; an "error" event
    // without one is thrown.
    process.nextTick(() => child.emit("error", new Error("spawn EMFILE")));
    return child;
  },
};
for (const [what, spawnFn] of Object.entries(HARMFUL)) {
  test(`an engine that ${what} doesn't end the program that runs the worker`, async () => {
    const { translate } = await createTranslator({ spawnFn });
    expect(await translate()).toMatchObject(FAILED);
  });
}

test("a hung engine ends in time, also where it was started without a group of its own", async () => {
  let ended: Promise<unknown[]> | undefined;
  const { translate, putProgram } = await createTranslator({
    // Without `detached` the engine stays in the group of this process. There is then no group
    // with the engine's number to end, and the factory must kill the engine alone.
    spawnFn: (path, args, { detached: _, ...options }) => {
      const engine = spawn(path, args, options);
      ended = once(engine, "exit");
      engine.stderr.once("data", () => vi.advanceTimersByTime(TIMEOUT_MS));
      return engine;
    },
  });
  putProgram("process.stderr.write('started'); setInterval(() => {}, 1000);");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  expect(await translate()).toMatchObject(FAILED);
  // No exit code but a signal: it was killed and didn't end by itself.
  expect(await ended).toEqual([null, "SIGKILL"]);
});

/**
 * Each is laid over options that are otherwise good, so it alone causes the refusal.
 */
const REFUSED = [{ scriptPath: "translate.mjs" }, { timeoutMs: 0 }, { leaseSeconds: 14 }, { shell: true }];
for (const options of REFUSED) {
  test(`${JSON.stringify(options)} is refused`, async () => {
    await expect(createTranslator(options)).rejects.toMatchObject({ code: "ocr_translation_composition_invalid" });
  });
}

/**
 * Being async, it turns an error thrown by the composition into a rejection. `options` are spread
 * last and so replace the defaults.
 */
async function createTranslator(options: Partial<Options> = {}) {
  const folder = createTestFolder();
  const enginePath = join(folder, "engine");
  symlinkSync(process.execPath, enginePath);
  const scriptPath = putFile(join(folder, "translate.mjs"), GOOD_PROGRAM);
  const db = openTestLibrary();
  const runtime = createCapabilityRuntime({ db });
  const places = { executablePath: enginePath, scriptPath };
  const worker = createOcrTranslationComposition({ runtime, ...places, timeoutMs: TIMEOUT_MS, ...options });
  return { folder, enginePath, translate, putProgram: (program: string) => putFile(scriptPath, program) };

  async function translate() {
    const payload = { jobId: "job", sourceAssetId: "picture", sourceLanguage: "es", targetLanguage: "en" };
    const id = addJobRow(db, { type: "image.ocr_translate", payload });
    await worker.tick();
    return readJobRow(db, id);
  }
}
