import { APP_INFO, isBetaBuild } from "./app-info.ts";
import { redactDiagnosticText } from "./diagnostic-redaction.ts";
import { DEFAULT_CRASH_REPORT_URL } from "./outside-addresses.ts";

type ProcessType = "main" | "renderer" | "server";

/** All that is ever told of a crash; the members are sent in this order. */
interface CrashReport {
  version: string;
  channel: string;
  platform: string;
  processType: string;
  message: string;
  stack: string;
  timestamp: string;
}

const ENDPOINT = process.env.PLIVORA_CRASH_REPORT_URL || DEFAULT_CRASH_REPORT_URL;
const TIMEOUT_MS = 5000;
const LONGEST_MESSAGE = 2000;
const LONGEST_STACK = 8000;

/**
 * Tells the collector of a crash if the user has agreed to that; they are asked anew each time. Never fails, and nobody
 * need wait for it.
 */
export async function reportCrash(processType: ProcessType, error: unknown, isEnabled: () => boolean): Promise<void> {
  try {
    const { message = String(error), stack } = (error ?? {}) as Partial<Error>;
    const { version } = APP_INFO;
    const channel = isBetaBuild(version) ? "beta" : "stable";
    const report = buildCrashReport({ processType, message, stack, version, channel });
    await sendCrashReport(report, { enabled: isEnabled() });
  } catch {
    // A report that can't be made must not become the next crash.
  }
}

export function buildCrashReport(crash: Partial<Omit<CrashReport, "timestamp">>): CrashReport {
  const { version = "unknown", channel = "unknown", platform = process.platform, processType = "unknown" } = crash;
  return {
    version,
    channel,
    platform,
    processType,
    // Cut last: half a secret would no longer look like one.
    message: redactDiagnosticText(crash.message).slice(0, LONGEST_MESSAGE),
    stack: redactDiagnosticText(crash.stack).slice(0, LONGEST_STACK),
    timestamp: new Date().toISOString(),
  };
}

/** Sends it once, whatever comes of that. */
async function sendCrashReport(report: CrashReport, { enabled }: { enabled: boolean }): Promise<void> {
  if (!enabled) return;
  const request = { method: "POST", headers: { "Content-Type": "application/json" }, body: JSON.stringify(report) };
  await fetch(ENDPOINT, { ...request, signal: AbortSignal.timeout(TIMEOUT_MS) }).catch(() => {});
}
