import { ALL_NEW_CONTENT } from "../../../common/import-questions.ts";
import { dialogState } from "../dialog/dialog-state.ts";
import type { DuplicateDecisions } from "../local-import.ts";

/**
 * Chosen files are previewed and imported in several requests, and each of them counts its items from 1. So a choice is
 * kept under the item's key with the place of its file among the chosen ones before it.
 */
export function fileDecisionKey(position: number, itemId: string): string {
  return `${position}/${itemId}`;
}

/** For after an import: what it was told to keep would come in again with the next one. */
export function forgetKept(): void {
  const lasting = Object.entries(dialogState.duplicateDecisions).filter(([, choice]) => choice === "reuse_existing");
  dialogState.duplicateDecisions = Object.fromEntries(lasting);
}

/** The choices for the request that imports the file at this place, under that request's own keys. */
export function decisionsForFile(decisions: DuplicateDecisions, position: number): DuplicateDecisions {
  const prefix = fileDecisionKey(position, "");
  const own = Object.entries(decisions).filter(([key]) => key.startsWith(prefix) || key === ALL_NEW_CONTENT);
  return Object.fromEntries(own.map(([key, choice]) => [key.replace(prefix, ""), choice]));
}
