import { execFile } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { extname, join } from "node:path";
import { promisify } from "node:util";

/**
 * Types of models that have been renamed. Slicers are still listed under the older name, where xdg-open finds them only
 * with the help of a desktop environment; without one it shows the model in a web browser.
 */
const RENAMED_TYPES: Readonly<Record<string, { name: string; olderName: string }>> = {
  ".3mf": { name: "model/3mf", olderName: "application/vnd.ms-3mfdocument" },
  ".obj": { name: "model/obj", olderName: "application/prs.wavefront-obj" },
};

/** The command that opens a model on Linux when its program goes by the older name of the type, else null. */
export async function findCommandByOlderType(path: string, env: NodeJS.ProcessEnv): Promise<string[] | null> {
  const type = RENAMED_TYPES[extname(path).toLowerCase()];
  if (!type || (await findDesktopEntry(type.name, env))) return null;
  const entry = await findDesktopEntry(type.olderName, env);
  return entry ? readCommand(entry, path) : null;
}

/** The file that describes the user's program for a type. */
async function findDesktopEntry(type: string, env: NodeJS.ProcessEnv): Promise<string | null> {
  try {
    const { stdout } = await promisify(execFile)("xdg-mime", ["query", "default", type], { env });
    const { XDG_DATA_HOME, XDG_DATA_DIRS } = env;
    const folders = [
      XDG_DATA_HOME || join(homedir(), ".local/share"),
      ...(XDG_DATA_DIRS || "/usr/local/share:/usr/share").split(":"),
    ];
    const name = stdout.trim();
    const entries = name ? folders.map((folder) => join(folder, "applications", name)) : [];
    return entries.find((entry) => existsSync(entry)) ?? null;
  } catch {
    return null; // xdg-open will tell what is wrong
  }
}

/** Such as `"/opt/My Slicer/slicer" --single-instance %F`, with the path in the place of `%F`. */
function readCommand(entry: string, path: string): string[] | null {
  const [, line = ""] = /^Exec=(.*)$/m.exec(readFileSync(entry, "utf8")) ?? [];
  const words = line.match(/"(\\.|[^"\\])*"|\S+/g) ?? [];
  const command = words.flatMap((word) => {
    if (/^%[fFuU]$/.test(word)) return path;
    if (/^%[a-zA-Z]$/.test(word)) return []; // icons and captions
    return word.startsWith('"') ? word.slice(1, -1).replace(/\\(.)/g, "$1") : word;
  });
  return command.length > 0 ? command : null;
}
