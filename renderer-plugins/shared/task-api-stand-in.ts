import { expect, vi } from "vitest";
import type { TaskApi } from "./task-plugin.ts";

type Values = Readonly<Record<string, string>>;

/** The program, as a plug-in that hands out tasks sees it. Each text is its key, behind the language. */
export function createTaskApi(page = { language: "en" }) {
  return {
    tasks: { create: vi.fn(async (_task: { type: string; payload: unknown }) => ({ taskId: "7" })) },
    ui: {
      addToolbarButton: vi.fn((button) => button),
      addCommand: vi.fn((command) => command),
      removeCommand: vi.fn(),
      notify: vi.fn(),
    },
    agent: { registerTool: vi.fn(), unregisterTool: vi.fn(() => Promise.reject(new Error("Gone"))) },
    i18n: {
      t: (key: string, ...values: unknown[]) => [page.language, key, ...values].join(" "),
      onLangChanged: vi.fn((_listener: () => void) => () => {}),
    },
  } satisfies TaskApi;
}

export const shownForm = () => document.querySelector("form");
export const shownProblem = () => document.querySelector("[role=alert]")?.textContent;

export function submitForm(values: Values = {}): void {
  for (const [name, value] of Object.entries(values)) {
    document.querySelector<HTMLInputElement>(`[name=${name}]`)!.value = value;
  }
  shownForm()!.dispatchEvent(new Event("submit", { cancelable: true }));
}

/** Fills the plug-in's form in so that it is refused, then so that it isn't; answers the tasks that it has made. */
export async function tasksFrom(activate: (api: TaskApi) => Promise<unknown>, refused: Values, accepted: Values) {
  const api = createTaskApi();
  await activate(api);
  api.ui.addToolbarButton.mock.lastCall![0].onClick();
  submitForm(refused);
  await vi.waitFor(() => expect(shownProblem()).toMatch(/^en \w+\.required$/));
  submitForm(accepted);
  await vi.waitFor(() => expect(shownForm()).toBeNull());
  return api.tasks.create.mock.calls.map(([task]) => task);
}
