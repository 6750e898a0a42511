import { ALL_NEW_CONTENT, isNewContent, isOpenQuestion, questionsFirst } from "../../../common/import-questions.ts";
import { byId, setHidden, setText } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { createKeptRows } from "../../shell/lists/kept-rows.ts";
import { dialogState } from "../dialog/dialog-state.ts";
import type { DuplicateCandidate } from "./duplicate-candidates.ts";
import { createDuplicateRow, type DuplicateChoice, type ListedDuplicate, markChosen } from "./duplicate-rows.ts";
import type { PreflightItem } from "./import-plan-view.ts";

/** Of the rows. Those that have been answered come on top. */
const MAX_UNANSWERED = 100;

/** What the current plan has found, and all of its items: of a large folder, the server describes only a part. */
let found: readonly DuplicateCandidate[] = [];
let planned: readonly PreflightItem[] = [];
/** What has a row. */
let listed: readonly DuplicateCandidate[] = [];

const showRows = createKeptRows<ListedDuplicate>(({ candidate }) => candidate.decisionKey, createDuplicateRow);

/**
 * Lets the user decide about each duplicate, or about all new content at once. `onChoice` may have a new plan made; it
 * hears whether the rows are to keep their places in it.
 */
export function bindDuplicates(onChoice: (keepsPlaces: boolean) => Promise<void>): void {
  byId("preflight-duplicates")?.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLElement>("[data-choice]");
    const decisionKey = button?.closest<HTMLElement>(".dupe")?.dataset.decisionKey;
    if (!decisionKey) return;
    dialogState.duplicateDecisions[decisionKey] = button!.dataset.choice as DuplicateChoice;
    showRowsAnew(true);
    void onChoice(true);
  });
  byId("preflight-keep-all-btn")?.addEventListener("click", () => {
    if (keepsNewContent()) delete dialogState.duplicateDecisions[ALL_NEW_CONTENT];
    else dialogState.duplicateDecisions[ALL_NEW_CONTENT] = "keep_both";
    showRowsAnew(false);
    void onChoice(false);
  });
}

export function showDuplicates(
  duplicates: readonly DuplicateCandidate[],
  items: readonly PreflightItem[],
  keepsPlaces: boolean,
): void {
  found = duplicates;
  planned = items;
  showRowsAnew(keepsPlaces);
}

function showRowsAnew(keepsPlaces: boolean): void {
  listed = chooseRows(keepsPlaces ? listed : []);
  setHidden("preflight-questions", listed.length === 0);
  showRows(
    byId("preflight-duplicates"),
    // Of what is there already, nothing has to be chosen: the row says what will be.
    listed.map((candidate) => ({
      candidate,
      choice: choiceFor(candidate) ?? (candidate.decision === "reused" ? "reuse_existing" : null),
    })),
  );
  // For a single item, its own row is enough.
  setHidden("preflight-keep-all", found.filter(({ reason }) => isNewContent(reason)).length < 2);
  const keepAll = byId("preflight-keep-all-btn");
  if (keepAll) markChosen(keepAll, keepsNewContent());
  const open = planned.filter((item) => isOpen({ ...item, existingId: item.existingAssetId })).length;
  const unlisted = open - listed.filter(isOpen).length;
  setText("preflight-more-questions", unlisted > 0 ? translate("importPreflight.moreQuestions", unlisted) : "");
}

/** The given rows stay where they are, and another one follows for each answer. Of the others, what is open comes first. */
function chooseRows(staying: readonly DuplicateCandidate[]): DuplicateCandidate[] {
  const others = new Map(found.map((candidate) => [candidate.decisionKey, candidate]));
  const rows = staying.flatMap((row) => {
    // What has been answered may not be among what the server describes any more.
    const current = others.get(row.decisionKey) ?? (choiceFor(row) ? { ...row, decision: "create" } : []);
    others.delete(row.decisionKey);
    return current;
  });
  const room = Math.max(0, MAX_UNANSWERED - rows.filter((row) => !choiceFor(row)).length);
  const unanswered = [...others.values()].filter((row) => !choiceFor(row));
  const answered = [...others.values()].filter(choiceFor);
  return [...rows, ...[...questionsFirst(unanswered), ...answered].slice(0, room)];
}

/** An answer to the item itself counts before the one to all. */
function choiceFor({ decisionKey, reason }: DuplicateCandidate): DuplicateChoice | null {
  const toAll = keepsNewContent() && isNewContent(reason) ? "keep_both" : null;
  return dialogState.duplicateDecisions[decisionKey] ?? toAll;
}

function keepsNewContent(): boolean {
  return ALL_NEW_CONTENT in dialogState.duplicateDecisions;
}

/** By the plan, which may not know yet what has been answered; only the answer to all counts at once. */
function isOpen(item: Parameters<typeof isOpenQuestion>[0]): boolean {
  return isOpenQuestion(item) && !(keepsNewContent() && isNewContent(item.reason));
}
