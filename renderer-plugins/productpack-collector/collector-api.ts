/** What this plug-in uses of the program. */
export interface CollectorApi {
  network: { fetch(url: string, options: { headers: Readonly<Record<string, string>> }): Promise<OutsideAnswer> };
  models: { downloadRemoteFiles(assetId: string, files: readonly object[]): Promise<unknown> };
  agent: {
    /** Runs one of the program's own tools. */
    callTool(name: string, args: object): Promise<unknown>;
    registerTool(tool: CollectorTool): Promise<void>;
    unregisterTool(name: string): Promise<void>;
  };
  ui: {
    addToolbarButton(button: ToolbarButton): ToolbarButton | undefined;
    addCommand(command: Command): Command | undefined;
    removeCommand(id: string): void;
    notify(message: string, type: "info" | "success" | "warning" | "error"): void;
  };
  i18n: { t: Translate; onLangChanged(listener: () => void): () => void };
}

/** The text of a key in the language of the page. */
export type Translate = (key: string, ...values: unknown[]) => string;

interface OutsideAnswer {
  status: number;
  text(): Promise<string>;
  json(): Promise<unknown>;
}

export interface ToolbarButton {
  id: string;
  label: string;
  tooltip: string;
  onClick: () => void;
}

export interface Command {
  id: string;
  label: string;
  description: string;
  handler: () => void;
}

/** Something that the assistant can have this plug-in do. */
export interface CollectorTool {
  name: string;
  description: string;
  effect: "pure" | "network" | "asset-write";
  riskLevel: "L0" | "L2" | "L3";
  idempotency: "supported" | "none";
  /** The JSON Schema of its arguments. */
  parameters: object;
  handler(args: unknown): unknown;
}

/** What one of the program's tools has made, in whichever form the program hands it on. */
export function toolResult<Result>(answer: unknown): Result | null {
  const { result = answer } = (answer ?? {}) as { result?: unknown };
  return result as Result | null;
}
