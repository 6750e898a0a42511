import type { AppLog } from "./logs.ts";

/** Notes the failures that nobody has caught, after which the process goes on serving. Answers how to stop. */
export function noteProcessFailures(appLog: AppLog): () => void {
  process.on("uncaughtException", noteException);
  process.on("unhandledRejection", noteRejection);
  return () => {
    process.off("uncaughtException", noteException);
    process.off("unhandledRejection", noteRejection);
  };

  function noteException(error: Error) {
    appLog("fatal", `Uncaught exception: ${error?.message}`, error?.stack);
    console.error("[FATAL] Uncaught exception:", error);
  }

  function noteRejection(reason: unknown) {
    appLog("error", `Unhandled rejection: ${reason instanceof Error ? reason.message : reason}`);
    console.error("[ERROR] Unhandled rejection:", reason);
  }
}
