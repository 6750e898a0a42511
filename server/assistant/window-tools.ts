import { Failure } from "../../common/failure.ts";
import { completionGuard, TOOL_ANSWER_MS, type ToolError, type WindowPage } from "../plugins/completion-guard.ts";

/** The desktop's main window; null where there is none. */
export type GetMainWindow = () => { readonly page: WindowPage } | null;

interface WindowCall {
  callId: string;
  toolName: string;
  args: unknown;
  /** Whether the plug-in may still do what it was asked for. */
  verify: () => boolean;
}

/** Has a plug-in's tool run in the page of the main window, where the plug-in lives, and answers its result. */
export async function callInWindow(getMainWindow: GetMainWindow, call: WindowCall): Promise<unknown> {
  const page = getMainWindow()?.page;
  if (!page?.mainFrame) {
    throw new Failure(
      503,
      "The page isn't available. Tools of plug-ins run in Plivora's own window, so it must be open.",
    );
  }
  const { callId, toolName, args, verify } = call;
  let timer: NodeJS.Timeout | undefined;
  try {
    return await new Promise((resolve, reject) => {
      timer = setTimeout(() => reject(new Failure(504, `Tool "${toolName}" timed out after 10 s`)), TOOL_ANSWER_MS);
      const complete = (result: unknown, error: ToolError | null) =>
        error ? reject(toFailure(error)) : resolve(result);
      const nonce = completionGuard.issue({ callId, page, verify, complete });
      page.send("invoke-plugin-tool", { callId, toolName, args, nonce });
    });
  } finally {
    clearTimeout(timer);
    completionGuard.cancel(callId);
  }
}

function toFailure({ message, code, statusCode }: ToolError): Failure {
  return new Failure(statusCode ?? 500, message || "Plugin tool failed", code ? { code } : {});
}
