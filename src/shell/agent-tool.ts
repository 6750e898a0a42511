import { apiClient } from "./api.ts";
import { errorMessage } from "./display-values.ts";
import { translate } from "./i18n.ts";

interface ToolAnswer<Result> extends ToolProblem {
  ok?: boolean;
  error?: string;
  result?: Result & { ok?: boolean; error?: string };
}

/** What a failed request says beside its message. */
interface ToolProblem {
  code?: string;
  detail?: unknown;
}

/**
 * What came of a call. "failed" means that the tool ran in vain, as for an asset that is gone; "refused" that it didn't
 * run, so that another try may succeed.
 */
type ToolOutcome<Result> =
  { outcome: "done"; result: Result } | ({ outcome: "failed" | "refused"; reason: string } & ToolProblem);

/** Runs one of the assistant's tools. */
export async function runAgentTool<Result = unknown>(name: string, args: object): Promise<ToolOutcome<Result>> {
  const { ok, error, result, code, detail } = await callTool<Result>(name, args);
  if (ok === true && result?.ok !== false) return { outcome: "done", result: result as Result };
  const reason = result?.error ?? error ?? translate("modelActions.unknownError");
  return { outcome: ok === true ? "failed" : "refused", reason, code, detail };
}

async function callTool<Result>(name: string, args: object): Promise<ToolAnswer<Result>> {
  try {
    return (await apiClient.post<ToolAnswer<Result> | undefined>(`/api/agent/tools/${name}`, args)) ?? {};
  } catch (error) {
    const { code, detail } = error as ToolProblem;
    return { error: errorMessage(error), code, detail };
  }
}
