/*
 * Shows issues in a virtual list and appends further pages as the reader nears the end. The
 * issues, the cursor and two flags live in the closure, and readOn is the one place that changes
 * them. Scrolling and the retry button both lead to readOn, which loads, updates the state line
 * and hands the longer list to the virtual list. The caller has to put root into the document
 * before it calls show.
 */
import type { ReadinessIssue, ReadinessIssuePage } from "../../../common/product/readiness.ts";
import { ApiError } from "../../shell/api.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { createVirtualList } from "../../shell/lists/virtual-list.ts";
import { issueTexts } from "./issue-texts.ts";

export type LoadIssuePage = (cursor: string) => Promise<ReadinessIssuePage>;

interface IssueListOptions {
  label: string;
  issues: readonly ReadinessIssue[];
  /** Where the list goes on; null when this is all of it. */
  cursor: string | null;
  loadPage: LoadIssuePage;
  /** The product has changed, and with it all issues. */
  onOutdated: () => void;
  onFix: (issue: ReadinessIssue) => void;
}

/** Issues of one level, of which more are read when the reader comes near the end. */
export function createIssueList(options: IssueListOptions) {
  const { label, loadPage, onOutdated, onFix } = options;
  let { issues, cursor } = options;
  let isLoading = false;
  let hasFailed = false;

  const rows = el("div");
  const state = el("p", { className: "hint", role: "status", hidden: true });
  const retry = el("button", { type: "button", className: "btn btn-small", hidden: true }, translate("common.retry"));
  const root = el("div", { className: "issue-list scroll", role: "group", "aria-label": label }, rows, state, retry);
  const list = createVirtualList<[number, ReadinessIssue]>({
    root: rows,
    scroller: root,
    // Pages are only appended, so an index keeps pointing to the same issue. The field wouldn't do
    // as a key if two issues shared it.
    keyOf: ([index]) => String(index),
    draw: ([, issue]) => createIssueRow(issue, onFix),
    // After a failure scrolling asks no more, or a server that is down would be called again and
    // again. The retry button calls readOn directly and so gets past this.
    onNearEnd: () => !hasFailed && void readOn(),
  });
  retry.addEventListener("click", () => void readOn());
  return { root, show: () => list.show([...issues.entries()]), stop: list.stop };

  async function readOn(): Promise<void> {
    // A null cursor means the end; the flag keeps two calls from fetching the same page and
    // appending it twice.
    if (!cursor || isLoading) return;
    isLoading = true;
    hasFailed = false;
    showState();
    try {
      const page = await loadPage(cursor);
      issues = [...issues, ...page.items];
      // Moves on only after a successful load, so a retry asks for the page that failed.
      cursor = page.nextCursor;
    } catch (error) {
      hasFailed = !(error instanceof ApiError && error.code === "READINESS_SNAPSHOT_CHANGED");
      if (!hasFailed) {
        // Ends the paging: the old cursor belongs to issues that no longer hold.
        cursor = null;
        onOutdated();
      }
    }
    // Cleared before list.show, so that a near-end call coming from there isn't turned away by the
    // guard.
    isLoading = false;
    showState();
    list.show([...issues.entries()]);
  }

  function showState(): void {
    state.hidden = !isLoading && !hasFailed;
    state.textContent = translate(hasFailed ? "productPreview.readiness.failed" : "productPreview.readiness.loading");
    retry.hidden = !hasFailed;
  }
}

function createIssueRow(issue: ReadinessIssue, onFix: (issue: ReadinessIssue) => void): HTMLElement {
  const { label, message } = issueTexts(issue);
  const row = el(
    "button",
    { type: "button", className: "issue", title: message },
    el("b", { className: "cut" }, label),
    el("span", { className: "cut hint" }, message),
    el("span", { className: "fix" }, translate("productPreview.readiness.fix")),
  );
  row.addEventListener("click", () => onFix(issue));
  return row;
}
