import type { Question } from "./question.ts";

/** What a Mac's `osascript` offers to scripts, as far as it is used here. All of them fail with -128 when cancelled. */
interface ScriptedApplication {
  includeStandardAdditions: boolean;
  activate(): void;
  displayDialog(text: string, options: object): { buttonReturned: string };
  /** False when cancelled. */
  chooseFromList(labels: readonly string[], options: object): string[] | false;
  chooseFolder(options: object): ChosenPath | ChosenPath[];
  chooseFile(options: object): ChosenPath;
}

type ChosenPath = { toString(): string };

declare const Application: { currentApplication(): ScriptedApplication };

/** Shows a question on a Mac: the script for `osascript`, which calls `run` with the question as its argument. */
export const MAC_SCRIPT = String(run);

/**
 * Uses nothing from outside of itself, since only its text gets there, and neither `?.` nor `??`, which the first versions
 * of macOS 10.15 can't read.
 */
function run([json]: readonly string[]): string {
  const CANCELLED = -128;
  const MOST_BUTTONS = 3;
  const ICONS = { info: "note", warning: "caution", error: "stop" };
  const TYPES: Record<string, string> = { json: "public.json", zip: "public.zip-archive" };

  const question: Question = JSON.parse(json!);
  const system = Application.currentApplication();
  system.includeStandardAdditions = true;
  try {
    system.activate(); // else the dialog can open behind the window
  } catch {
    // It opens all the same.
  }
  try {
    return JSON.stringify(answer());
  } catch (error) {
    if ((error as { errorNumber?: number }).errorNumber === CANCELLED) return "[]";
    throw error;
  }

  function answer(): string[] {
    if (question.kind === "menu") return system.chooseFromList(question.labels, { withTitle: "Plivora" }) || [];
    if (question.kind === "paths") return choosePaths(question);
    return pressButton(question);
  }

  function choosePaths({ title, pick, filter }: Extract<Question, { kind: "paths" }>): string[] {
    const prompt = { withPrompt: title };
    if (pick === "folders") {
      const chosen = system.chooseFolder({ ...prompt, multipleSelectionsAllowed: true });
      return (chosen as ChosenPath[]).map(pathOf);
    }
    if (pick === "folder") return [pathOf(system.chooseFolder(prompt))];
    if (!filter) return [pathOf(system.chooseFile(prompt))];
    // A type can be named by its id, and some systems also know it by the ending.
    const types = filter.extensions.flatMap((extension) => [extension, TYPES[extension] || extension]);
    return [pathOf(system.chooseFile({ ...prompt, ofType: types }))];
  }

  /** A folder's can end with a slash. */
  function pathOf(chosen: ChosenPath): string {
    return chosen.toString().replace(/([^/])\/$/, "$1");
  }

  function pressButton(box: Extract<Question, { kind: "buttons" }>): string[] {
    const { type, title, message, detail, buttons, defaultId, cancelId } = box;
    const text = detail ? `${message}\n\n${detail}` : message;
    const [defaultButton, cancelButton] = [buttons[defaultId], buttons[cancelId]];
    if (buttons.length > MOST_BUTTONS) {
      const options = { withTitle: title, withPrompt: text, defaultItems: [defaultButton] };
      return system.chooseFromList(buttons, options) || [];
    }
    const options = { withTitle: title, withIcon: ICONS[type], buttons, defaultButton, cancelButton };
    return [system.displayDialog(text, options).buttonReturned];
  }
}
