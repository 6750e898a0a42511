import { fetchBytes } from "../fetch-bytes.ts";
import type { Sheet, SheetOutcome, SheetTask } from "./sheet-worker.ts";

export type { Sheet } from "./sheet-worker.ts";

/** Reads a workbook beside the page, which a large one would hold up. */
export async function readSheets(url: string, rowLimit: number, signal: AbortSignal): Promise<Sheet[]> {
  signal.throwIfAborted();
  const worker = new Worker(new URL("./sheet-worker.ts", import.meta.url), { type: "module" });
  try {
    const bytes = await fetchBytes(url, signal);
    const outcome = await new Promise<SheetOutcome>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<SheetOutcome>) => resolve(data);
      worker.onerror = ({ message }) => reject(new Error(message));
      signal.addEventListener("abort", () => reject(signal.reason), { once: true });
      worker.postMessage({ bytes, rowLimit } satisfies SheetTask, [bytes]);
    });
    if ("error" in outcome) throw new Error(outcome.error);
    return outcome.sheets;
  } finally {
    worker.terminate();
  }
}
