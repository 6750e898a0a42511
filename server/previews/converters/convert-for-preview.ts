import { createJobRunner } from "../../files/worker-jobs.ts";
import { createPayloadCache } from "../../formats/payload-cache.ts";
import type { Conversions, SourceFile } from "./conversion-worker.ts";

export type ConvertibleFormat = keyof Conversions;

export interface PreviewSource extends SourceFile {
  /** Names the file among those that were converted. */
  key: string;
  /** Of the file or of the archive that it lies in. */
  modifiedMs: number;
}

const WORKER = "server/previews/converters/conversion-worker";

const runConversion = createJobRunner<Conversions>(WORKER, { timeoutMs: 60_000 });
/** A damaged picture can keep its decoder busy until the time is up. */
const runPictureConversion = createJobRunner<Conversions>(WORKER, { timeoutMs: 60_000 });
/** So can a damaged Rhino file its reader. */
const runRhinoConversion = createJobRunner<Conversions>(WORKER, { timeoutMs: 60_000 });
/** Solids can take minutes, and what reads them takes seconds to start. */
const runSolidConversion = createJobRunner<Conversions>(WORKER, { timeoutMs: 5 * 60_000, idleMs: 5 * 60_000 });

/** What can take long has a thread of its own, so that it only holds up its like. */
const OWN_THREADS: Partial<Record<ConvertibleFormat, typeof runConversion>> = {
  psd: runPictureConversion,
  exr: runPictureConversion,
  "3dm": runRhinoConversion,
  step: runSolidConversion,
  iges: runSolidConversion,
  fcstd: runSolidConversion,
};

/** What a page may ask for again soon. */
const KEPT_RESULTS = { maxEntries: 12, maxBytes: 512 * 1024 * 1024 };

/** Answers how to convert files for the page, beside the server. The latest results are kept. */
export function createPreviewConverter() {
  const finished = createPayloadCache(KEPT_RESULTS);
  const underWay = new Map<string, Promise<Uint8Array>>();
  return async function convertForPreview(format: ConvertibleFormat, source: PreviewSource): Promise<Uint8Array> {
    const key = `${source.modifiedMs} ${source.key}`;
    const known = finished.get(key) ?? underWay.get(key);
    if (known) return known;
    const conversion = convert(format, source).finally(() => underWay.delete(key));
    underWay.set(key, conversion);
    const result = await conversion;
    finished.set(key, result);
    return result;
  };
}

function convert(format: ConvertibleFormat, { path, entry }: PreviewSource): Promise<Uint8Array> {
  const run = OWN_THREADS[format] ?? runConversion;
  return run(format, { path, entry });
}
