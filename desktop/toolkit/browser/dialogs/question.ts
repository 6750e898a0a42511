import type { MessageBox, Picker } from "../../platform.ts";

/** What the user is to answer, as plain data, so that any program can be asked to show it. */
export type Question =
  | ({ kind: "buttons" } & Omit<MessageBox, "signal">)
  | ({ kind: "paths" } & Picker)
  | { kind: "menu"; labels: readonly string[] };

/**
 * Shows a question until it is answered, or the signal ends it. Answers the pressed button, the chosen paths or the chosen
 * label; nothing when it was closed. Fails when it can't be shown.
 */
export type Ask = (question: Question, signal?: AbortSignal) => Promise<string[]>;
