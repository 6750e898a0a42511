/*
 * Turns a diagnostics snapshot into a few short lines of text. Four header lines carry the
 * counters and a fixed note on coverage; at most twelve event lines follow, ranked by priorityOf
 * and built by lineOf. A snapshot taken before any recording takes the same path with an all-zero
 * report in its place.
 */
import type { DiagnosticEvent, DownloadDiagnosticSnapshot } from "./download-diagnostics.ts";

const MOST_LINES = 12;
const LONGEST_LINE = 160;

const KINDS: Record<DiagnosticEvent["kind"], string> = {
  "request-error": "ERROR",
  "request-completed": "HTTP",
  "download-begin": "DOWNLOAD",
  "download-done": "DONE",
};

/** What an event of another kind has. */
const NO_DETAILS = {
  method: "-",
  status: null,
  host: "OTHER",
  pathSha256: "-",
  requestId: 0,
  downloadId: 0,
  error: null,
  state: "-",
};

const NOTHING_RECORDED = {
  captureId: "NONE",
  running: false,
  stopReason: null,
  events: [],
  elapsedMs: 0,
  unsupportedEvents: 0,
  droppedEvents: 0,
  observerErrors: 0,
  unfinishedDownloads: 0,
  pendingDownloads: 0,
};

/** A recording for a small message box: what has failed comes first. */
export function formatBrowserDownloadDiagnostics(snapshot: DownloadDiagnosticSnapshot): string {
  // Only the snapshot of a recording that never began has a status key, so that key tells the two
  // shapes apart.
  const isStarted = !("status" in snapshot);
  const report = isStarted ? snapshot : NOTHING_RECORDED;
  const { events, unsupportedEvents, droppedEvents, observerErrors, unfinishedDownloads, pendingDownloads } = report;
  const state = report.running ? "RUNNING" : isStarted ? "STOPPED" : "NOT_STARTED";
  // The sort is stable and works on a copy, so events of equal rank keep their recorded order.
  // Cutting afterwards drops the lowest ranks first.
  const shown = events.toSorted((one, other) => priorityOf(one) - priorityOf(other)).slice(0, MOST_LINES);
  return [
    `capture=${report.captureId} state=${state} stop=${report.stopReason ?? "UNKNOWN"}`,
    `ms=${report.elapsedMs} total=${events.length} shown=${shown.length} omitted=${events.length - shown.length}`,
    `unsupported=${unsupportedEvents} dropped=${droppedEvents} errors=${observerErrors} unfinished=${unfinishedDownloads} pending=${pendingDownloads}`,
    "zipData=UNKNOWN; bounded metadata only; unobserved does not mean absent; path hash prefix=12",
    ...shown.map(lineOf),
  ]
    .map((line) => (line.length > LONGEST_LINE ? `${line.slice(0, LONGEST_LINE - 1)}…` : line))
    .join("\n");
}

function priorityOf(event: DiagnosticEvent): number {
  if (event.kind === "request-error") return 0;
  if (event.kind !== "request-completed") return 2;
  // A completed request without a status counts as 0 and ranks last, with the successes. A HEAD
  // 403 gets 1, a GET 404 gets 3.
  if ((event.status ?? 0) < 400) return 4;
  return event.method === "HEAD" ? 1 : 3;
}

function lineOf(event: DiagnosticEvent): string {
  // The event is spread last, so its own fields win over the placeholders.
  const { method, status, host, pathSha256, requestId, downloadId, error, state } = { ...NO_DETAILS, ...event };
  return [
    `${event.elapsedMs}ms`,
    KINDS[event.kind],
    method,
    status ?? "-",
    host,
    `p=${pathSha256.slice(0, 12)}`,
    `r=${requestId}`,
    `d=${downloadId}`,
    error ?? "-",
    state,
  ].join(" ");
}
