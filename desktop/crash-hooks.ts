import { reportCrash } from "../server/core/crash-reporter.ts";
import type { DesktopContext } from "./desktop-context.ts";
import { readConfigMain } from "./desktop-settings.ts";

/**
 * Keeps the process running after a failure that nobody has caught, and reports that and lost pages if the user has agreed.
 * The server in this process reports the same failures as its own.
 */
export function installCrashHooks({ app }: DesktopContext["platform"], dataFolder: string): void {
  const mayReport = () => Boolean(readConfigMain(dataFolder).crashReportsEnabled);

  process.on("uncaughtException", (error) => {
    console.error("[FATAL] Main process uncaught exception:", error);
    void reportCrash("main", error, mayReport);
  });
  process.on("unhandledRejection", (reason) => {
    console.error("[ERROR] Main process unhandled rejection:", reason);
    void reportCrash("main", reason instanceof Error ? reason : new Error(String(reason)), mayReport);
  });
  app.on("page-gone", (reason) => {
    console.error("[FATAL] Renderer process gone:", reason);
    void reportCrash("renderer", `render-process-gone: ${reason || "unknown"}`, mayReport);
  });
}
