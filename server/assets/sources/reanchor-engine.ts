import { setImmediate as nextTurn } from "node:timers/promises";
import { checkIntegrity, type ReanchorServices } from "./file-integrity.ts";
import { runSentinelScan, type ScanResult } from "./sentinel-scan.ts";

const CYCLE_MS = 600_000;

/**
 * Keeps what the library knows of its own files in step with the disk: now, and then every ten minutes. Answers how to
 * stop it.
 */
export function initReanchorEngine(services: ReanchorServices): () => void {
  const stopping = new AbortController();
  const { signal } = stopping;
  let isBusy = false;
  const timer = setInterval(runCycle, CYCLE_MS);
  void runCycle();
  console.log("[ReanchorEngine] Initialised — interval 10 min");
  return function stop() {
    clearInterval(timer);
    stopping.abort();
  };

  async function runCycle(): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    try {
      await nextTurn(undefined, { signal });
      const orphaned = await checkIntegrity(services, signal);
      if (orphaned > 0) {
        console.log(`[ReanchorEngine] ${orphaned} orphaned — running sentinel scan`);
        await runSentinelScan(services, signal);
      }
    } catch (error) {
      if (!signal.aborted) console.warn("[ReanchorEngine] cycle error:", (error as Error).message);
    } finally {
      isBusy = false;
    }
  }
}

/** Looks for moved files at once, whether or not any went missing just now. */
export async function forceReanchorScan(services: ReanchorServices): Promise<ScanResult> {
  await checkIntegrity(services);
  return runSentinelScan(services);
}
