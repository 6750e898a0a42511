import { STORAGE_DISK_GONE } from "../../common/storage-disk-gone.ts";
import { ApiError } from "./api.ts";
import { errorMessage } from "./display-values.ts";
import { tField, translate } from "./i18n.ts";
import { showToast } from "./toast.ts";

/** Why something failed, in words for the user. */
export function failureReason(error: unknown): string {
  if (error instanceof ApiError) return withoutSystemCall(tField(error.apiMessage));
  if (hasNoAnswer(error)) return translate("modal.networkError");
  return withoutSystemCall(errorMessage(error));
}

const SYSTEM_ERROR = /^E[A-Z0-9]+: ([^,]+), \w+(?: '.*')?$/s;

/** A full disk or a missing right is told as the system puts it: only the middle of it says something to the user. */
export function withoutSystemCall(message: string): string {
  if (message === STORAGE_DISK_GONE) return translate("settings.storageDiskGone");
  return SYSTEM_ERROR.exec(message)?.[1] ?? message;
}

export function reportFailure(error: unknown): void {
  showToast(failureReason(error), "error");
}

/** True when the server may never have heard of a request, or its answer got lost. */
export function hasNoAnswer(error: unknown): boolean {
  return error instanceof TypeError; // what `fetch` throws
}
