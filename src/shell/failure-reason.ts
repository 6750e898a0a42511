import { STORAGE_DISK_GONE } from "../../common/storage-disk-gone.ts";
import { ApiError } from "./api.ts";
import { errorMessage } from "./display-values.ts";
import { type TextKey, tField, translate, translateKey } from "./i18n.ts";
import { showToast } from "./toast.ts";

/** Why something failed, in words for the user. */
export function failureReason(error: unknown): string {
  if (error instanceof ApiError) return withoutSystemCall(tField(error.apiMessage));
  if (hasNoAnswer(error)) return translate("modal.networkError");
  return withoutSystemCall(errorMessage(error));
}

const SYSTEM_ERROR = /^(E[A-Z0-9]+): ([^,]+), \w+(?: '.*')?$/s;

const SYSTEM_ERROR_TEXTS: Readonly<Record<string, TextKey>> = {
  ENOSPC: "failure.diskFull",
  EACCES: "failure.accessDenied",
  EPERM: "failure.accessDenied",
  EROFS: "failure.readOnlyDisk",
};

/** Answers of the server that say nothing to the user, or nothing of what can be done. */
const ANSWER_TEXTS: Readonly<Record<string, TextKey>> = {
  [STORAGE_DISK_GONE]: "settings.storageDiskGone",
  "Invalid import contract: items may contain at most 10000 units.": "failure.tooMuchInFolder",
  "Selected folder contains too many entries to scan safely.": "failure.tooMuchInFolder",
  "Folder inspection took too long. Choose a smaller folder and try again.": "failure.tooMuchInFolder",
};

/** What the system says of a full disk or a missing right names a code and a call; at most its middle helps anybody. */
export function withoutSystemCall(message: string): string {
  const [, code = "", words = message] = SYSTEM_ERROR.exec(message) ?? [];
  const text = ANSWER_TEXTS[message] ?? SYSTEM_ERROR_TEXTS[code];
  return text ? translateKey(text) : words;
}

export function reportFailure(error: unknown): void {
  showToast(failureReason(error), "error");
}

/** True when the server may never have heard of a request, or its answer got lost. */
export function hasNoAnswer(error: unknown): boolean {
  return error instanceof TypeError; // what `fetch` throws
}
