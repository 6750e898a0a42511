/** What the page and the worker of a sandboxed plug-in tell each other. The worker can send anything else, too. */
export type ToWorker =
  | { type: "init"; contractVersion: string; pluginId: string; entryUrl: string }
  | { type: "rpc-result"; id: string; result: unknown }
  | { type: "rpc-error"; id: string; error: SandboxError }
  | { type: "deactivate" };

export type FromWorker =
  | { type: "ready"; pluginId: string }
  | { type: "startup-error"; error: SandboxError }
  | { type: "rpc"; id: string; method: string; args: unknown[] };

export interface SandboxError {
  name?: string;
  message?: string;
}
