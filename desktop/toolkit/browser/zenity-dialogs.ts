import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { homedir } from "node:os";
import { text } from "node:stream/consumers";
import { environmentForOutsidePrograms } from "../../../server/core/outside-programs.ts";
import type { Dialogs, MenuItem, MessageBox, Picker } from "../platform.ts";

/** Between the chosen paths: no name of a file holds it. */
const SEPARATOR = "//";

const cannotAsk = (cause: unknown) => new Error("The program zenity is needed to show this question.", { cause });

/** The dialogs of a desktop without a toolkit: the program zenity shows them. */
export const zenityDialogs: Dialogs = { message, error, open };

/** A menu in a box of its own, since the browser has none to offer. */
export async function chooseFromMenu(items: readonly MenuItem[]): Promise<void> {
  const entries = items.filter((item) => item !== "separator");
  const labels = entries.map((entry) => entry.label);
  const { output } = await ask(["--list", "--title=Plivora", "--text=", "--hide-header", "--column=", ...labels]);
  entries.find((entry) => entry.label === output)?.click();
}

async function message(
  _owner: unknown,
  { type, title, message, detail, buttons, signal, ...box }: MessageBox,
): Promise<number> {
  const others = buttons.filter((_, index) => index !== box.defaultId);
  const options = [
    `--${type}`,
    `--title=${title}`,
    `--text=${detail ? `${message}\n\n${detail}` : message}`,
    "--no-markup",
    `--ok-label=${buttons[box.defaultId]}`,
    ...others.map((label) => `--extra-button=${label}`),
  ];
  const { exitCode, output } = await ask(options, signal);
  if (exitCode === 0) return box.defaultId;
  return output ? buttons.indexOf(output) : box.cancelId;
}

async function error(title: string, content: string): Promise<void> {
  await message(null, { type: "error", title, message: content, buttons: ["OK"], defaultId: 0, cancelId: 0 });
}

let picker = new AbortController();

async function open(_owner: unknown, { title, pick, filter }: Picker): Promise<string[]> {
  const kind = pick === "file" ? [] : ["--directory"];
  const several = pick === "folders" ? ["--multiple", `--separator=${SEPARATOR}`] : [];
  const patterns = filter?.extensions.map((extension) => `*.${extension}`).join(" ");
  const shown = filter ? [`--file-filter=${filter.name} | ${patterns}`] : [];
  // By itself it begins with the folders used last, which are none at first.
  const start = `--filename=${homedir()}/`;
  picker.abort(); // the last one lies behind the window, where nobody finds it
  picker = new AbortController();
  const options = ["--file-selection", ...kind, `--title=${title}`, start, ...several, ...shown];
  const { exitCode, output } = await ask(options, picker.signal);
  return exitCode === 0 ? output.split(SEPARATOR) : [];
}

async function ask(options: string[], signal?: AbortSignal): Promise<{ exitCode: number | null; output: string }> {
  const zenity = spawn("zenity", options, {
    env: environmentForOutsidePrograms(),
    stdio: ["ignore", "pipe", "ignore"],
  });
  const forget = endWhenUnwanted(zenity, signal);
  try {
    const [[exitCode], output] = await Promise.all([once(zenity, "close"), text(zenity.stdout)]);
    return { exitCode, output: output.replace(/\n$/, "") };
  } catch (error) {
    throw cannotAsk(error);
  } finally {
    forget();
  }
}

/** A question that nobody waits for any more goes away. */
function endWhenUnwanted(child: ChildProcess, signal?: AbortSignal): () => void {
  const kill = () => void child.kill();
  if (signal?.aborted) kill();
  signal?.addEventListener("abort", kill);
  process.on("exit", kill);
  return () => process.off("exit", kill);
}
