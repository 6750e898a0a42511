/*
 * Shows a product's target platform and loads its readiness for it into a view. `show` sets the
 * platform and starts a check; an export runs a fresh one and hands its result to the dialog. Both
 * go through `load`, which ends the check before it, so the view follows the latest one.
 */
import type { ProductPackRecord } from "../../../common/product/product-record.ts";
import type { ReadinessIssue } from "../../../common/product/readiness.ts";
import { el } from "../../shell/element.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { platformText } from "../platform-text.ts";
import { type ExportDecision, openExportCheck } from "../readiness/export-check.ts";
import type { LoadIssuePage } from "../readiness/issue-list.ts";
import { fetchIssuePage, fetchReadiness, type Readiness } from "../readiness/readiness-requests.ts";
import { createReadinessView } from "../readiness/readiness-view.ts";

interface ChannelCheckOptions {
  productId: string;
  exportButton: HTMLElement;
  onFix: (issue: ReadinessIssue) => void;
}

/** For which channel a product is made, and how ready it is for that. */
export function createChannelCheck({ productId, exportButton, onFix }: ChannelCheckOptions) {
  const platform = el("p", { className: "title" });
  const view = createReadinessView({ onFix, onOutdated: () => void load() });
  const notes = [
    createNote("productPreview.channel.target", "productPreview.channel.description", platform),
    createNote("productPreview.channel.exportTitle", "productPreview.channel.exportDescription", exportButton),
  ];
  // Stands until `show` has been called; a check before that asks for this platform.
  let requestedPlatform = "generic";
  /** Ends the requests of the last check. */
  let ending = new AbortController();
  return { parts: [...notes, view.root], show, askBeforeExport, stop };

  function show(record: ProductPackRecord): void {
    requestedPlatform = record.platform.toLowerCase();
    platform.textContent = platformText(requestedPlatform);
    void load();
  }

  /** Checks once more, and lets the user decide. */
  async function askBeforeExport(): Promise<ExportDecision> {
    // Null stands for a failed request, but also for one that was ended by a newer check or by
    // `stop`; both keep the export dialog from opening.
    const checked = await load();
    if (!checked) throw new Error(translate("productPreview.readiness.failed"));
    return openExportCheck(checked.readiness, checked.loadPage);
  }

  async function load(): Promise<{ readiness: Readiness; loadPage: LoadIssuePage } | null> {
    stop();
    ending = new AbortController();
    // Signal and platform are held per call, because `show` or another `load` may replace the
    // shared ones during the wait. Later issue pages thus belong to the same check as the first
    // result.
    const { signal } = ending;
    const platform = requestedPlatform;
    const loadPage: LoadIssuePage = (cursor) => fetchIssuePage(productId, platform, cursor, signal);
    view.showLoading();
    try {
      const readiness = await fetchReadiness(productId, platform, signal);
      view.show(readiness, loadPage);
      return { readiness, loadPage };
    } catch {
      // An ended check stays silent: its failure would otherwise overwrite what a newer one shows.
      if (!signal.aborted) view.showFailed();
      return null;
    }
  }

  function stop(): void {
    // Aborting a controller twice does nothing, so this may be called at any time, even before the
    // first check.
    ending.abort();
    view.stop();
  }
}

function createNote(title: TextKey, text: TextKey, content: HTMLElement): HTMLElement {
  const heading = el("h3", { className: "sec-label" }, translateKey(title));
  return el(
    "section",
    { className: "channel-note" },
    heading,
    el("p", { className: "hint" }, translateKey(text)),
    content,
  );
}
