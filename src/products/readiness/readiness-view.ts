/*
 * Draws a product's readiness for a channel: a score, a notice if the channel is unknown, and a
 * section of issues per level. The caller switches between loading, failed and shown; each of
 * these replaces the content of the same root. The lists now on screen are kept in a shared array,
 * so that they can be stopped before others take their place. Fixing an issue and finding the
 * product changed are passed on to the caller's callbacks.
 */
import type { ReadinessIssue, ReadinessLevel } from "../../../common/product/readiness.ts";
import { el } from "../../shell/element.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { createIssueList, type LoadIssuePage } from "./issue-list.ts";
import type { Readiness } from "./readiness-requests.ts";

interface ReadinessViewOptions {
  /** The product has changed: what is shown doesn't hold any more. */
  onOutdated: () => void;
  onFix: (issue: ReadinessIssue) => void;
}

/**
 * The order here is the order of the sections on the page.
 */
const LEVELS: readonly {
  level: ReadinessLevel;
  title: TextKey;
  issuesOf: (readiness: Readiness) => ReadinessIssue[];
}[] = [
  { level: "error", title: "productPreview.channel.errors", issuesOf: ({ errors }) => errors },
  { level: "warning", title: "productPreview.channel.warnings", issuesOf: ({ warnings }) => warnings },
  { level: "suggestion", title: "productPreview.channel.suggestions", issuesOf: ({ suggestions }) => suggestions },
];

/** How ready a product is for a channel, and everything that stands in the way. */
export function createReadinessView(options: ReadinessViewOptions) {
  const root = el("div", { className: "readiness" });
  let lists: ReturnType<typeof createIssueList>[] = [];
  return { root, show, showLoading, showFailed, stop };

  function show(readiness: Readiness, loadPage: LoadIssuePage): void {
    // The old lists are stopped first, while the array still holds them; afterwards nothing would
    // refer to them.
    stop();
    const sections = LEVELS.map(({ level, title, issuesOf }) => {
      // Comes from the counts and not from the array's length, as the array may hold just the
      // first page: with 120 errors and 50 of them sent, the heading has to say 120.
      const count = readiness.issueCounts[level];
      const label = translateKey(title);
      const head = el("h4", { className: "row" }, label, el("span", { className: "num tone-quiet" }, count));
      const section = el("section", { "data-readiness-level": level }, head);
      if (count === 0) {
        section.append(el("p", { className: "hint" }, translate("productPreview.channel.noIssues")));
        return section;
      }
      // The spread hands on onOutdated and onFix; the rest belongs to this level, including the
      // cursor at which its further pages begin.
      const list = createIssueList({
        ...options,
        loadPage,
        label,
        issues: issuesOf(readiness),
        cursor: readiness.issueCursors[level],
      });
      lists.push(list);
      section.append(list.root);
      return section;
    });
    root.replaceChildren(...unknownChannelNotice(readiness), scoreLine(readiness), ...sections);
    for (const list of lists) list.show(); // now that it can be measured
  }

  function showLoading(): void {
    stop();
    root.replaceChildren(el("p", { className: "hint", role: "status" }, translate("productPreview.readiness.loading")));
  }

  function showFailed(): void {
    stop();
    root.replaceChildren(
      el("p", { className: "tone-danger", role: "alert" }, translate("productPreview.readiness.failed")),
    );
  }

  // Can be called repeatedly, since the array is emptied and a second call finds nothing to stop.
  function stop(): void {
    for (const list of lists) list.stop();
    lists = [];
  }
}

function scoreLine({ readiness }: Readiness): HTMLElement {
  const title = el(
    "h3",
    { className: "row" },
    translate("productPreview.readiness.title"),
    el("b", { className: "num" }, `${readiness}%`),
  );
  // Hidden from screen readers, because the heading already gives the same percentage as text.
  const bar = el("div", { className: "bar", "aria-hidden": true }, el("i", { style: `width: ${readiness}%` }));
  return el("div", {}, title, bar);
}

/**
 * Returns an array so that the caller can spread it: empty when the channel is known, else one
 * notice. That names the channel asked for and the one whose rules were used, which is the
 * platform itself if no separate one is given.
 */
function unknownChannelNotice({ fallback, requestedPlatform = "", validationPlatform, platform }: Readiness) {
  if (!fallback) return [];
  const text = translate("productPreview.channel.unknownBody", requestedPlatform, validationPlatform ?? platform);
  const title = el("b", {}, translate("productPreview.channel.unknownTitle"));
  return [el("div", { className: "notice", role: "alert" }, title, el("p", { className: "hint" }, text))];
}
