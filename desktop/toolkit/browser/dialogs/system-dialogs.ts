import { fileURLToPath } from "node:url";
import { builtFolder } from "../../../../server/files/built.ts";
import type { Dialogs, MenuItem, MessageBox, Picker } from "../../platform.ts";
import { askProgram } from "./dialog-program.ts";
import { MAC_SCRIPT } from "./mac-script.ts";
import type { Ask } from "./question.ts";
import { askZenity } from "./zenity.ts";

const WINDOWS_PROGRAM = new URL("desktop/toolkit/browser/dialogs/windows/show-question.js", builtFolder);

/** Those that bring dialogs of their own; elsewhere zenity shows them. */
const SYSTEMS: Partial<Record<NodeJS.Platform, Ask>> = {
  win32: askProgram(process.execPath, [fileURLToPath(WINDOWS_PROGRAM)]),
  darwin: askProgram("osascript", ["-l", "JavaScript", "-e", MAC_SCRIPT]),
};

/** The dialogs of a desktop without a toolkit: each is shown by a program of its own. */
export function createSystemDialogs(platform = process.platform) {
  const ask = SYSTEMS[platform] ?? askZenity;
  let picker = new AbortController();
  const dialogs: Dialogs = { message, error, open };
  return { dialogs, chooseFromMenu };

  async function message(_owner: unknown, { signal, ...box }: MessageBox): Promise<number> {
    const [pressed] = await ask({ kind: "buttons", ...box }, signal);
    return pressed === undefined ? box.cancelId : box.buttons.indexOf(pressed);
  }

  async function error(title: string, content: string): Promise<void> {
    await message(null, { type: "error", title, message: content, buttons: ["OK"], defaultId: 0, cancelId: 0 });
  }

  async function open(_owner: unknown, what: Picker): Promise<string[]> {
    picker.abort(); // the last one lies behind the window, where nobody finds it
    picker = new AbortController();
    return ask({ kind: "paths", ...what }, picker.signal);
  }

  /** A menu in a box of its own, since the browser has none to offer. */
  async function chooseFromMenu(items: readonly MenuItem[]): Promise<void> {
    const entries = items.filter((item) => item !== "separator");
    const [chosen] = await ask({ kind: "menu", labels: entries.map((entry) => entry.label) });
    entries.find((entry) => entry.label === chosen)?.click();
  }
}
