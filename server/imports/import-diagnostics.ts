/*
 * Turns a stored import run into a report that can be passed on: a diagnostic object, a CSV table
 * of the units, and a ZIP archive that holds both beside a short text. The archive builder calls
 * the other two, which share the helpers that describe a unit and classify a failure. Free texts
 * of the run pass through `safeText`, which swaps blank or private ones for a fallback, and
 * failures are classified from what is left after that.
 */
import { buffer } from "node:stream/consumers";
import { ZipFile } from "yazl";
import type { ImportRunItem, StoredImportRun } from "./import-run-record.ts";
import { holdsPrivateData } from "./private-text.ts";

export const IMPORT_DIAGNOSTICS_CONTRACT = "plivora.import-diagnostics.v1";
export const IMPORT_DIAGNOSTICS_PACKAGE_CONTRACT = "plivora.import-diagnostics-package.v1";

interface FailureRule {
  category: string;
  /**
   * Lower case, because they are looked up in text that has been lowercased; a capital letter here
   * would never match.
   */
  words: readonly string[];
  retryable: boolean;
  recommendation: string;
}

interface ImportFailure extends Pick<FailureRule, "category" | "retryable" | "recommendation"> {
  reason: string | null;
  error: string;
}

export type ImportDiagnostic = ReturnType<typeof buildImportDiagnostic>;

/** The first rule with a word in the failure's text decides. */
const FAILURE_RULES: readonly FailureRule[] = [
  {
    category: "permission",
    words: ["permission", "access denied", "eacces", "eperm"],
    retryable: true,
    recommendation: "Grant access to the source and retry the failed items.",
  },
  {
    category: "source_missing",
    words: ["missing", "not found", "enoent", "unavailable"],
    retryable: true,
    recommendation: "Reconnect or reselect the original source, then retry.",
  },
  {
    category: "integrity",
    words: ["checksum", "integrity", "corrupt", "invalid archive"],
    retryable: false,
    recommendation: "Replace the damaged source with a verified copy before importing again.",
  },
  {
    category: "storage",
    words: ["space", "disk full", "enospc"],
    retryable: true,
    recommendation: "Free local disk space or choose a smaller import, then retry.",
  },
  {
    category: "network",
    words: ["network", "timeout", "offline", "fetch", "download"],
    retryable: true,
    recommendation: "Restore the network connection and retry the failed items.",
  },
  {
    category: "unsupported_format",
    words: ["unsupported", "format"],
    retryable: false,
    recommendation: "Convert the source to a supported format before importing.",
  },
];
const UNKNOWN_FAILURE: FailureRule = {
  category: "unknown",
  words: [],
  retryable: true,
  recommendation: "Review the source and retry after correcting the reported problem.",
};

/**
 * Sets both the header and the order of the cells. Each name must be a key of the values that
 * `buildImportDiagnosticCsv` puts together.
 */
const CSV_COLUMNS = [
  "runId",
  "itemId",
  "name",
  "sourceKind",
  "status",
  "reason",
  "category",
  "retryable",
  "error",
  "recommendation",
] as const;

const MAX_TEXT_LENGTH = 500;
const CONTROL_CHARACTERS = /\p{Cc}/gu;
const BYTE_ORDER_MARK = "\uFEFF";

/** Says what went wrong in a run, without a word that would tell of the user's folders or accounts. */
export function buildImportDiagnostic(
  run: StoredImportRun,
  { appVersion = null }: { appVersion?: string | null } = {},
) {
  const failures = run.items.filter(({ status }) => status === "failed").map(toFailureEntry);
  // `progress` repeats the run's own counters, while `counts` is tallied from its units. The `Set`
  // drops repeated advice: three permission failures and one network failure give two
  // recommendations, in the order in which they first occur.
  return {
    contractVersion: IMPORT_DIAGNOSTICS_CONTRACT,
    packageContractVersion: IMPORT_DIAGNOSTICS_PACKAGE_CONTRACT,
    generatedAt: new Date().toISOString(),
    appVersion,
    runId: safeText(run.runId, ""),
    planId: safeText(run.planId, ""),
    entrypoint: safeText(run.entrypoint, "unknown"),
    status: safeText(run.status, "unknown"),
    progress: { total: run.total, processed: run.processed, remaining: run.remaining },
    counts: countItems(run.items),
    cancelRequested: run.cancelRequested,
    error: safeText(run.error, null),
    failures,
    recommendations: [...new Set(failures.map(({ recommendation }) => recommendation))],
    privacy: { localPathsIncluded: false, credentialsIncluded: false, sourceContentIncluded: false },
  };
}

/** One line for each unit, safe to open in a spreadsheet program. */
export function buildImportDiagnosticCsv(run: StoredImportRun): string {
  const runId = safeText(run.runId, "");
  const rows = run.items.map((item) => {
    // Units that didn't fail have no category, error or advice; those columns come out undefined
    // and `toCsvCell` writes them as empty quoted cells, which keeps each row at full width.
    const values = { runId, ...describeItem(item), status: item.status, ...describeOutcome(item) };
    return CSV_COLUMNS.map((column) => values[column]);
  });
  // The byte order mark must come first: spreadsheet programs take it as the sign of UTF-8.
  return BYTE_ORDER_MARK + [CSV_COLUMNS, ...rows].map((cells) => `${cells.map(toCsvCell).join(",")}\r\n`).join("");
}

/** The ZIP archive that a user passes on when an import failed. */
export function buildImportDiagnosticsPackage(run: StoredImportRun): Promise<Buffer> {
  const diagnostic = buildImportDiagnostic(run);
  const members = {
    "summary.json": `${JSON.stringify(diagnostic, null, 2)}\n`,
    "items.csv": buildImportDiagnosticCsv(run),
    "README.txt": readme(diagnostic.runId),
  };
  const archive = new ZipFile();
  for (const [name, text] of Object.entries(members)) archive.addBuffer(Buffer.from(text), name);
  // No member can be added after `end`, and without it the stream would not finish and the
  // returned promise would stay open.
  archive.end();
  return buffer(archive.outputStream);
}

export function classifyImportFailure(item: Pick<ImportRunItem, "reason" | "error">): ImportFailure {
  const reason = safeText(item.reason, null);
  const error = safeText(item.error, "Import item failed.");
  // Works on the filtered texts, so an error withheld as private counts as "Import item failed."
  // and only the reason can still point to a rule. The order of the rules settles double matches:
  // "Download failed: access denied" holds words of `network` and `permission`, and becomes
  // `permission` because that rule stands first.
  const text = `${reason ?? ""} ${error}`.toLowerCase();
  const rule = FAILURE_RULES.find(({ words }) => words.some((word) => text.includes(word))) ?? UNKNOWN_FAILURE;
  return { category: rule.category, retryable: rule.retryable, recommendation: rule.recommendation, reason, error };
}

function toFailureEntry(item: ImportRunItem) {
  return { ...describeItem(item), ...classifyImportFailure(item) };
}

function describeItem(item: ImportRunItem) {
  return {
    itemId: safeText(item.itemId, ""),
    name: safeText(item.name, "Unnamed item"),
    sourceKind: safeText(item.sourceKind, "unknown"),
  };
}

/** Why a unit failed, or only the reason of another outcome. */
function describeOutcome(item: ImportRunItem): Partial<ImportFailure> {
  return item.status === "failed" ? classifyImportFailure(item) : { reason: safeText(item.reason, null) };
}

function countItems(items: readonly ImportRunItem[]): Record<ImportRunItem["status"], number> {
  const counts = { pending: 0, imported: 0, reused: 0, ignored: 0, review: 0, failed: 0 };
  for (const { status } of items) counts[status] += 1;
  return counts;
}

function readme(runId: string): string {
  return [
    "Plivora import diagnostic package",
    `Run ID: ${runId}`,
    "",
    "summary.json contains the redacted run summary, failure categories, and retry guidance.",
    "items.csv contains one row per import item and is safe to open in spreadsheet software.",
    "Local paths, source content, credentials, and API tokens are intentionally excluded.",
  ]
    .map((line) => `${line}\r\n`)
    .join("");
}

/** Spreadsheet programs would run a text that begins like a formula. */
function toCsvCell(value: unknown): string {
  // Null and undefined become an empty cell, and a line break becomes a space, so that a row stays
  // on one line.
  const text = String(value ?? "").replace(/\r?\n/g, " ");
  // The apostrophe makes a spreadsheet take the cell as text. `=1+2` ends as `"'=1+2"`, and `5"
  // pipe` as `"5"" pipe"`, since a quote inside a quoted cell is doubled.
  const harmless = /^[=+\-@]/.test(text) ? `'${text}` : text;
  return `"${harmless.replaceAll('"', '""')}"`;
}

function safeText<Fallback extends string | null>(value: string | null, fallback: Fallback): string | Fallback {
  // Control characters go first, so that a text of nothing else counts as empty. The private check
  // sees the whole text, before the cut, so a match that the cut would break apart still counts.
  const text = (value ?? "").replace(CONTROL_CHARACTERS, " ").trim();
  return text === "" || holdsPrivateData(text) ? fallback : text.slice(0, MAX_TEXT_LENGTH);
}
