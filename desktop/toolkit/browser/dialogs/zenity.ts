import { homedir } from "node:os";
import type { Picker } from "../../platform.ts";
import { runDialog } from "./dialog-program.ts";
import type { Question } from "./question.ts";

/** Between the chosen paths: no name of a file holds it. */
const SEPARATOR = "//";

const cannotAsk = (cause: unknown) => new Error("The program zenity is needed to show this question.", { cause });

/** Has the program zenity show the question. */
export async function askZenity(question: Question, signal?: AbortSignal): Promise<string[]> {
  const { exitCode, output } = await runDialog("zenity", optionsFor(question), signal).catch((error) => {
    throw cannotAsk(error);
  });
  const answer = output.replace(/\n$/, "");
  if (question.kind === "paths") return exitCode === 0 ? answer.split(SEPARATOR) : [];
  // It prints the labels of all buttons but the default one's.
  if (question.kind === "buttons" && exitCode === 0) return [question.buttons[question.defaultId]!];
  return answer ? [answer] : [];
}

function optionsFor(question: Question): string[] {
  if (question.kind === "paths") return pickerOptions(question);
  if (question.kind === "menu") {
    return ["--list", "--title=Plivora", "--text=", "--hide-header", "--column=", ...question.labels];
  }
  const { type, title, message, detail, buttons, defaultId } = question;
  const others = buttons.filter((_, index) => index !== defaultId);
  return [
    `--${type}`,
    `--title=${title}`,
    `--text=${detail ? `${message}\n\n${detail}` : message}`,
    "--no-markup",
    `--ok-label=${buttons[defaultId]}`,
    ...others.map((label) => `--extra-button=${label}`),
  ];
}

function pickerOptions({ title, pick, filter }: Picker): string[] {
  const kind = pick === "file" ? [] : ["--directory"];
  const several = pick === "folders" ? ["--multiple", `--separator=${SEPARATOR}`] : [];
  const patterns = filter?.extensions.map((extension) => `*.${extension}`).join(" ");
  const shown = filter ? [`--file-filter=${filter.name} | ${patterns}`] : [];
  // By itself it begins with the folders used last, which are none at first.
  const start = `--filename=${homedir()}/`;
  return ["--file-selection", ...kind, `--title=${title}`, start, ...several, ...shown];
}
