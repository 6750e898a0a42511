import { ApiError } from "../shell/api.ts";
import { errorMessage } from "../shell/display-values.ts";
import { tField, translate } from "../shell/i18n.ts";
import { showToast } from "../shell/toast.ts";

/** Why something failed, in words for the user. */
export function failureReason(error: unknown): string {
  if (error instanceof ApiError) return tField(error.apiMessage);
  if (hasNoAnswer(error)) return translate("modal.networkError");
  return errorMessage(error);
}

export function reportFailure(error: unknown): void {
  showToast(failureReason(error), "error");
}

/** True when the server may never have heard of a request, or its answer got lost. */
export function hasNoAnswer(error: unknown): boolean {
  return error instanceof TypeError; // what `fetch` throws
}
