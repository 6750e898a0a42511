import { ApiError, apiClient } from "../../shell/api.ts";
import { subscribeEvents } from "../../shell/events/sse-bus.ts";
import { tField, translate } from "../../shell/i18n.ts";
import type { ImportReport } from "./receipt-tally.ts";

/** The import of one folder, which the server does in the background. */
interface ImportJob extends ImportReport {
  status: "running" | "cancelling" | "done" | "failed" | "error" | "cancelled";
  error?: string;
}

interface ImportProgress {
  /** The unit that was just imported. */
  name?: string;
  done?: number;
  total?: number;
}

/** The job has ended without success; it still tells what became of its units. */
export class FailedImportJob extends Error {
  readonly job: ImportJob;

  constructor(job: ImportJob) {
    super(job.error ? tField(job.error) : translate("settings.importFailed"));
    this.job = job;
  }
}

const POLL_INTERVAL_MS = 1000;
const STILL_GOING: ReadonlySet<string> = new Set(["running", "cancelling"]);

/**
 * Waits for a job's end, however long it takes and however often the server can't be reached. A job that the server
 * doesn't know any more has ended with an earlier start of it.
 */
export function followImportJob(
  jobId: string,
  onProgress: (progress: ImportProgress) => void = () => {},
): Promise<ImportJob> {
  return new Promise((resolve, reject) => {
    let isAsking = false;
    const timer = setInterval(poll, POLL_INTERVAL_MS);
    const unsubscribe = subscribeEvents(({ type, payload }) => {
      if (payload.jobId !== jobId) return;
      if (type === "import.progress") onProgress(payload as ImportProgress);
      else if (type === "import.complete" || type === "import.error") void poll();
    });
    void poll();

    async function poll() {
      if (isAsking) return;
      isAsking = true;
      try {
        const job = await apiClient.get<ImportJob>(`/api/jobs/${encodeURIComponent(jobId)}?withoutPlan=1`);
        if (STILL_GOING.has(job.status)) return;
        const hasFailed = job.status === "failed" || job.status === "error";
        settle(() => (hasFailed ? reject(new FailedImportJob(job)) : resolve(job)));
      } catch (error) {
        const isGone = error instanceof ApiError && error.status === 404;
        if (isGone) settle(() => reject(new Error(translate("settings.importFailed"))));
      } finally {
        isAsking = false;
      }
    }

    function settle(end: () => void) {
      clearInterval(timer);
      unsubscribe();
      end();
    }
  });
}
