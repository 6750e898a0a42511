import type { ReadinessIssue } from "../../../common/product/readiness.ts";
import { byId } from "../../shell/element.ts";
import { createPageDialog } from "../../shell/overlays/page-dialog.ts";
import type { LoadIssuePage } from "./issue-list.ts";
import type { Readiness } from "./readiness-requests.ts";
import { createReadinessView } from "./readiness-view.ts";

/** What the user makes of the issues: the export goes on, or one of them is to be mended, or neither. */
export type ExportDecision = "export" | ReadinessIssue | null;

let check: ReturnType<typeof createExportCheck> | undefined;

/** Shows what stands between a product and its channel before it is exported. */
export function openExportCheck(readiness: Readiness, loadPage: LoadIssuePage): Promise<ExportDecision> {
  check ??= createExportCheck();
  return check.ask(readiness, loadPage);
}

function createExportCheck() {
  let decide: (decision: ExportDecision) => void = () => {};
  let firstIssue: ReadinessIssue | null = null;
  const view = createReadinessView({
    onFix: end,
    onOutdated() {}, // what is known stays: the export says itself what it can't do
  });
  const dialog = createPageDialog(byId("product-export-check")!, { onClose: () => end(null) });
  byId("export-check-body")?.append(view.root);
  byId("export-check-close")?.addEventListener("click", dialog.close);
  byId("export-check-return")?.addEventListener("click", () => end(firstIssue));
  byId("export-check-continue")?.addEventListener("click", () => end("export"));
  return { ask };

  function ask(readiness: Readiness, loadPage: LoadIssuePage): Promise<ExportDecision> {
    dialog.close(); // whoever waits for an answer still gets none
    firstIssue = [...readiness.errors, ...readiness.warnings, ...readiness.suggestions][0] ?? null;
    dialog.open(byId("export-check-return"));
    view.show(readiness, loadPage);
    return new Promise((resolve) => (decide = resolve));
  }

  function end(decision: ExportDecision): void {
    decide(decision); // before the dialog closes, which would be an answer, too
    view.stop();
    dialog.close();
  }
}
