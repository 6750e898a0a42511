/*
 * Gathers issues by level while a channel is checked, and derives the status from how many there
 * were. `add` is called once for each failed rule, in the order in which issues are to be
 * numbered, and `finish` once at the end. Counts and lists are kept apart, so a limit or window
 * shortens the lists without changing counts or status.
 */
import type {
  ChannelReadiness,
  ReadinessIssue,
  ReadinessLevel,
  ReadinessSeverity,
} from "../../../common/product/readiness.ts";
import type { ReadinessContext } from "./readiness-context.ts";

type Lists = Pick<ChannelReadiness, "status" | "errors" | "missing" | "warnings" | "suggestions" | "issueCounts">;

/**
 * Shared by all calls without earlier findings, so the arrays and counts are copied below before
 * anything is added.
 */
const NONE = { errors: [], warnings: [], suggestions: [], issueCounts: { error: 0, warning: 0, suggestion: 0 } };

/**
 * Collects the issues of a channel. All of them count, and only the wanted ones are made and kept. A channel that builds
 * on another one begins with what that has found.
 */
export function createIssueLists(
  {
    issueLimitPerLevel = Number.POSITIVE_INFINITY,
    issueWindow,
  }: Pick<ReadinessContext, "issueLimitPerLevel" | "issueWindow">,
  found: Pick<Lists, "errors" | "warnings" | "suggestions" | "issueCounts"> = NONE,
) {
  const lists: Record<ReadinessLevel, ReadinessIssue[]> = {
    error: [...found.errors],
    warning: [...found.warnings],
    suggestion: [...found.suggestions],
  };
  const counts = { ...found.issueCounts };
  return { add, finish };

  function add(severity: ReadinessSeverity, describe: () => ReadinessIssue): void {
    const level = severity === "required" ? "error" : severity;
    // The count before it is raised is the issue's index, from 0. An issue that isn't wanted is
    // never described, which saves building it.
    if (isWanted(level, counts[level])) lists[level].push(describe());
    counts[level]++;
  }

  function isWanted(level: ReadinessLevel, index: number): boolean {
    // A window takes the place of the limit and leaves the other levels empty. With offset 50 and
    // limit 50 it keeps indexes 50 to 99.
    if (!issueWindow) return lists[level].length < issueLimitPerLevel;
    const { offset, limit } = issueWindow;
    return level === issueWindow.level && index >= offset && index < offset + limit;
  }

  function finish(): Lists {
    // `errors` and `missing` are one and the same array, so changing one changes both.
    return {
      status: counts.error > 0 ? "blocked" : counts.warning > 0 ? "needs_work" : "ready",
      errors: lists.error,
      missing: lists.error,
      warnings: lists.warning,
      suggestions: lists.suggestion,
      issueCounts: counts,
    };
  }
}
