/*
 * Checks between real processes that only one start builds at a time, and that a start can tell
 * whether a program is running. Each child is a Node process with a short inline script, and all
 * of them work in one temporary folder. They report by printing a line, and the tests steer them
 * through their input and by signals.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";

const folder = mkdtempSync(join(tmpdir(), "build-turn-"));
/**
 * Made absolute here because the children run in another folder, where the relative path would
 * lead nowhere.
 */
const module = pathToFileURL("scripts/build-turn.mjs");

/** A start that says "mine" as soon as it may build, and ends when it is told to. */
const start = () =>
  run(`
    const turn = await takeBuildTurn();
    console.log("mine");
    process.stdin.once("data", () => turn.close(() => process.exit()));`);

function run(steps: string): ChildProcess & { nextLine(): Promise<string> } {
  const script = `import { isProgramRunning, noteRunningProgram, takeBuildTurn } from "${module}"; ${steps}`;
  const child = spawn(process.execPath, ["--input-type=module", "-e", script], {
    stdio: ["pipe", "pipe", "inherit"],
    cwd: folder,
    env: { ...process.env, LC_ALL: "C" },
  });
  // Takes the next chunk of output as one line, so a script must print its lines well apart. A
  // chunk that arrives while nobody listens can be lost, so ask before causing it.
  return Object.assign(child, { nextLine: async () => String((await once(child.stdout!, "data"))[0]).trim() });
}

test("one start at a time builds, also after one that was killed", async () => {
  const killed = start();
  expect(await killed.nextLine()).toBe("mine");
  // SIGKILL gives the process no chance to hand back its turn, so whatever it held is left behind.
  killed.kill("SIGKILL");
  await once(killed, "close");

  // both find what the killed one has left
  const both = [start(), start()].map((child) => child.nextLine().then((line) => ({ child, line })));
  const [one, other] = await Promise.all(both);
  // Either of the two may win, so they are sorted by what they said. The loser's line comes from
  // takeBuildTurn, as the script itself prints only "mine".
  const [first, second] = one!.line === "mine" ? [one!, other!] : [other!, one!];
  expect(first.line).toBe("mine");
  expect(second.line).toMatch(/^Plivora is being installed by another start/);

  // Listens before the first child is told to end, so that the second one's "mine" can't be
  // missed.
  const turn = second.child.nextLine();
  first.child.stdin!.write("end");
  expect(await turn).toBe("mine");
  second.child.stdin!.write("end");
  await once(second.child, "close");
});

test("a start knows whether a program runs from its folder, however the last one has ended", async () => {
  const ask = () => run("console.log(await isProgramRunning())").nextLine();
  const startProgram = () =>
    run(`
      await noteRunningProgram();
      process.once("SIGTERM", () => process.exit());
      process.stdin.resume();
      console.log("noted");`);
  expect(await ask()).toBe("false");
  // SIGKILL ends the program without any cleaning up, while SIGTERM lets its handler exit in
  // order. Neither may leave a note that still counts.
  for (const end of ["SIGKILL", "SIGTERM"] as const) {
    const program = startProgram();
    expect(await program.nextLine()).toBe("noted");
    expect(await ask()).toBe("true");
    program.kill(end);
    await once(program, "close");
    expect(await ask()).toBe("false");
  }

  // Two programs overlap here, as in a restart. The end of the older one must not take away the
  // note of the newer one.
  const ending = startProgram();
  await ending.nextLine();
  const next = startProgram();
  await next.nextLine();
  ending.kill();
  await once(ending, "close");
  await expect.poll(ask).toBe("true");
  next.kill();
  await once(next, "close");
});

// Windows is left out because Node has no process.getuid there.
test.skipIf(process.platform === "win32")("another account can't keep a start waiting", async () => {
  // Both look in the places of an account that isn't the one whose sockets they make.
  const asVictim = "process.getuid = () => 4242;";
  const squatter = run(`${asVictim}
    await noteRunningProgram();
    const turn = await takeBuildTurn();
    process.stdin.resume().once("end", () => turn.close());
    console.log("squatting");`);
  expect(await squatter.nextLine()).toBe("squatting");
  const victim = run(`${asVictim}
    const isRunning = await isProgramRunning();
    await takeBuildTurn();
    console.log(isRunning);
    process.exit();`);
  // Printed only after the victim has got its turn, so this line shows both that it didn't wait
  // for the squatter and that it ignored the squatter's note.
  expect(await victim.nextLine()).toBe("false");
  squatter.stdin!.end();
  await once(squatter, "close");
});
