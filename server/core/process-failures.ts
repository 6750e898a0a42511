import type { AppLog } from "./logs.ts";

/**
 * Notes the failures that nobody has caught, after which the process goes on serving, and hands them to `report`. Answers
 * how to stop.
 */
export function noteProcessFailures(appLog: AppLog, report: (failure: unknown) => void): () => void {
  process.on("uncaughtException", noteException);
  process.on("unhandledRejection", noteRejection);
  return () => {
    process.off("uncaughtException", noteException);
    process.off("unhandledRejection", noteRejection);
  };

  function noteException(error: Error) {
    appLog("fatal", `Uncaught exception: ${error?.message}`, error?.stack);
    console.error("[FATAL] Uncaught exception:", error);
    report(error);
  }

  function noteRejection(reason: unknown) {
    appLog("error", `Unhandled rejection: ${reason instanceof Error ? reason.message : reason}`);
    console.error("[ERROR] Unhandled rejection:", reason);
    report(reason);
  }
}
