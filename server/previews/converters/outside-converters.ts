import { spawn } from "node:child_process";
import { fileURLToPath } from "node:url";
import { environmentForOutsidePrograms } from "../../core/outside-programs.ts";
import { builtFolder } from "../../files/built.ts";

/** A format that only a program of the user's own can read, and what that program makes of it. */
export interface OutsideConverter {
  /** How the files are named. */
  from: string;
  to: string;
  program: string;
  /** Where the program may be, in the order in which it is looked for. */
  candidates: readonly string[];
  /** Both paths are absolute. */
  args: (input: string, output: string) => string[];
  notFound: string;
  sourceMissing: string;
  outputMissing: string;
}

const FREECAD_CANDIDATES = onThisPlatform({
  win32: [
    "FreeCADCmd",
    "FreeCADCmd.exe",
    ...["1.0", "0.21", "0.20"].map((version) => `C:\\Program Files\\FreeCAD ${version}\\bin\\FreeCADCmd.exe`),
  ],
  darwin: ["FreeCADCmd", "/Applications/FreeCAD.app/Contents/Resources/bin/FreeCADCmd"],
  others: ["freecadcmd", "FreeCADCmd", "/usr/bin/freecadcmd"],
});

const BLENDER_CANDIDATES = onThisPlatform({
  win32: [
    "blender",
    "blender.exe",
    ...["4.2", "4.1", "4.0", "3.6"].map(
      (version) => `C:\\Program Files\\Blender Foundation\\Blender ${version}\\blender.exe`,
    ),
  ],
  darwin: ["blender", "/Applications/Blender.app/Contents/MacOS/Blender"],
  others: ["blender", "/usr/bin/blender", "/snap/bin/blender"],
});

export const OUTSIDE_CONVERTERS = {
  "f3d-to-step": {
    from: ".f3d",
    to: ".step",
    program: "FreeCADCmd",
    candidates: FREECAD_CANDIDATES,
    args: (input, output) => [scriptPath("f3d-to-step.py"), input, output],
    notFound:
      "FreeCADCmd not found — install FreeCAD (freecad.org) and the InventorLoader addon (via FreeCAD's Addon Manager)",
    sourceMissing: "F3D file missing on disk",
    outputMissing: "Conversion reported success but the output STEP file is missing",
  },
  "blend-to-glb": {
    from: ".blend",
    to: ".glb",
    program: "Blender",
    candidates: BLENDER_CANDIDATES,
    args: (input, output) => [
      ...["--background", "--factory-startup", input],
      ...["--python", scriptPath("blend-to-glb.py"), "--", output],
    ],
    notFound:
      "Blender not found — install Blender (blender.org) and make sure it's on PATH, or in one of the default install locations",
    sourceMissing: "Blend file missing on disk",
    outputMissing: "Conversion reported success but the output glb file is missing",
  },
} satisfies Record<string, OutsideConverter>;

/** Longer than any real conversion takes. */
const TIME_LIMIT_MS = 60 * 60_000;
/** A program may complain without end; what it says last tells why it gave up. */
const MAX_MESSAGE_LENGTH = 64 * 1024;

/** Has the first program that is there convert a file. A failure of its own isn't tried again with another one. */
export async function runOutsideConverter(converter: OutsideConverter, input: string, output: string): Promise<void> {
  for (const candidate of converter.candidates) {
    try {
      return await trySpawn(candidate, converter.args(input, output), converter.program);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    }
  }
  throw new Error(converter.notFound);
}

/** Runs a program to its end, without a shell. Fails with what it wrote to its error stream. */
function trySpawn(command: string, args: readonly string[], program: string): Promise<void> {
  const child = spawn(command, args, {
    env: environmentForOutsidePrograms(),
    killSignal: "SIGKILL",
    stdio: ["ignore", "ignore", "pipe"],
    timeout: TIME_LIMIT_MS,
    windowsHide: true,
  });
  // Where too many files are open it has no streams, and an error that nobody listens for would end the server.
  child.on("error", () => {});
  let messages = "";
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    messages = (messages + text).slice(-MAX_MESSAGE_LENGTH);
  });
  return new Promise((done, fail) => {
    child.on("error", fail);
    child.on("close", (code, signal) => {
      if (code === 0) done();
      else fail(conversionFailed(messages.trim() || `${program} exited with code ${code ?? signal}`));
    });
  });
}

const conversionFailed = (message: string) => Object.assign(new Error(message), { code: "CONVERT_FAILED" });

function scriptPath(name: string): string {
  return fileURLToPath(new URL(`../scripts/${name}`, builtFolder));
}

function onThisPlatform(candidates: Record<"win32" | "darwin" | "others", readonly string[]>): readonly string[] {
  const { platform } = process;
  return candidates[platform === "win32" || platform === "darwin" ? platform : "others"];
}
