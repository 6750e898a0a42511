import type { PluginJob, PluginToolCall, PluginToolError } from "../../common/desktop-records.ts";
import { type DesktopBridge, desktopBridge } from "../shell/desktop-bridge.ts";
import { errorMessage } from "../shell/display-values.ts";

const MAX_MESSAGE_LENGTH = 2000;
const TOO_LARGE = "The tool's result is too large.";

const unknownTool = (name: string) =>
  Object.assign(new Error(`Tool not found: ${name}`), { code: "PLUGIN_TOOL_NOT_FOUND", statusCode: 404 });

/** Has plug-ins do what the assistant wants of them. The calls come through the desktop. */
export function answerToolCalls(): void {
  const bridge = desktopBridge();
  bridge?.onInvokePluginTool?.((call) => void answerCall(bridge, call));
  bridge?.onRunPluginJob?.((job) => void answerJob(bridge, job));
}

async function answerCall(bridge: DesktopBridge, { callId, toolName, args, nonce }: PluginToolCall): Promise<void> {
  let result: unknown = null;
  let error: PluginToolError | null = null;
  try {
    const handler = window.__qvToolHandlers?.get(toolName);
    if (!handler) throw unknownTool(toolName);
    result = await handler(args);
  } catch (thrown) {
    error = describeError(thrown);
  }
  if (await deliver(result, error)) return;
  // Whoever waits would otherwise think that the plug-in never answers.
  await deliver(null, (error?.message ?? TOO_LARGE).slice(0, MAX_MESSAGE_LENGTH));

  /** Answers whether the desktop has taken it: that takes only plain values, and not too much of them. */
  async function deliver(...[result, error]: [result: unknown, error: PluginToolError | string | null]) {
    const answer = await bridge.postPluginToolResult(callId, result, error, nonce).catch(() => null);
    return answer?.ok ?? false;
  }
}

async function answerJob(bridge: DesktopBridge, { jobId, type, payload }: PluginJob): Promise<void> {
  try {
    const handler = window.__qvJobHandlers?.get(type);
    if (!handler) throw new Error(`Job handler not found: ${type}`);
    await bridge.postPluginJobDone(jobId, await handler(payload), null);
  } catch (error) {
    await bridge.postPluginJobDone(jobId, null, errorMessage(error));
  }
}

function describeError(error: unknown): PluginToolError {
  const { code, statusCode } = (error ?? {}) as Partial<PluginToolError>;
  return {
    message: errorMessage(error),
    code: code ?? null,
    statusCode: Number.isInteger(statusCode) ? (statusCode as number) : null,
  };
}
