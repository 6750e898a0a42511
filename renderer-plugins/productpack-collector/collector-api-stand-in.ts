import { vi } from "vitest";
import type { CollectorApi, CollectorTool, Command, ToolbarButton } from "./collector-api.ts";

type Answers = Readonly<Record<string, string | number | object>>;

/**
 * The program, as the collector sees it. `answers` says what the web holds by address: a page's text, data, or the status
 * of a refusal; all else is out of reach. Each text is its key, behind the language.
 */
export function createCollectorApi(answers: Answers = {}, shown = { language: "en" }) {
  return {
    network: {
      fetch: vi.fn(async (url: string) => {
        const answer = answers[url];
        if (answer === undefined) throw new Error(`${url} is out of reach`);
        const text = typeof answer === "string" ? answer : JSON.stringify(answer);
        return {
          status: typeof answer === "number" ? answer : 200,
          text: async () => text,
          json: async () => JSON.parse(text),
        };
      }),
    },
    models: {
      downloadRemoteFiles: vi.fn(async (_assetId: string, files: readonly object[]): Promise<unknown> => {
        const named = files as { filename: string }[];
        return { files: named.map(({ filename, ...file }) => ({ ...file, localName: filename })) };
      }),
    },
    agent: {
      callTool: vi.fn(
        async (_name: string, _args: object): Promise<unknown> => ({ result: { ok: true, assetId: "a" } }),
      ),
      registerTool: vi.fn(async (_tool: CollectorTool) => {}),
      unregisterTool: vi.fn(async (_name: string) => {}),
    },
    ui: {
      addToolbarButton: vi.fn((button: ToolbarButton) => button),
      addCommand: vi.fn((command: Command) => command),
      removeCommand: vi.fn(),
      notify: vi.fn(),
    },
    i18n: {
      t: (key: string, ...values: unknown[]) => [shown.language, key.split(".").at(-1), ...values].join(" "),
      onLangChanged: vi.fn((_listener: () => void) => () => {}),
    },
  } satisfies CollectorApi;
}

/** The page that the embedded browser shows: its answer to every script is what the collector reads of it. */
export function showTabPage(read: () => object) {
  const executeJavaScript = vi.fn(async (_script: string) => JSON.stringify(read()));
  const tabPage = Object.assign(document.createElement("div"), { className: "qb-webview", executeJavaScript });
  document.body.append(tabPage);
  return tabPage;
}
