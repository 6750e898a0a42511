import { createLimitedJobRunner } from "../../files/worker-jobs.ts";
import { createPayloadCache } from "../../formats/payload-cache.ts";
import type { Conversions, Preparations, SourceFile } from "./conversion-worker.ts";

export type ConvertibleFormat = keyof Conversions;

export interface PreviewSource extends SourceFile {
  /** Names the file among those that were converted. */
  key: string;
  /** Of the file or of the archive that it lies in. */
  modifiedMs: number;
  /** Unpacked. */
  sizeBytes: number;
}

interface Conversion {
  result: Promise<Uint8Array>;
  waiting: number;
  stop: AbortController;
}

const WORKER = "server/previews/converters/conversion-worker";

const runConversion = createLimitedJobRunner<Conversions>(WORKER, { timeoutMs: 60_000 });
/** A damaged picture can keep its decoder busy until the time is up. */
const runPictureConversion = createLimitedJobRunner<Conversions>(WORKER, { timeoutMs: 60_000 });
/** So can a damaged Rhino file its reader. */
const runRhinoConversion = createLimitedJobRunner<Conversions>(WORKER, { timeoutMs: 60_000 });
/** What reads solids takes seconds to start, on a busy computer half a minute: no file is to blame for that. */
const START_OPEN_CASCADE: { name: keyof Preparations; input: [] } = { name: "startOpenCascade", input: [] };
const runSolidConversion = createLimitedJobRunner<Conversions>(WORKER, {
  timeoutMs: 5 * 60_000,
  idleMs: 5 * 60_000,
  firstJob: START_OPEN_CASCADE,
});
/** Large ones can take minutes. A small one that does is damaged, and holds up all others. */
const solidTimeout = (sizeBytes: number) => (sizeBytes < 1024 * 1024 ? 60_000 : 5 * 60_000);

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

/**
 * Answers how to convert files for the page, beside the server. The latest results are kept. A conversion ends when all
 * who have asked for it have left.
 */
export function createPreviewConverter() {
  const finished = createPayloadCache(KEPT_RESULTS);
  const underWay = new Map<string, Conversion>();
  return async function convertForPreview(
    format: ConvertibleFormat,
    source: PreviewSource,
    hasLeft: AbortSignal,
  ): Promise<Uint8Array> {
    const key = `${source.modifiedMs} ${source.key}`;
    const known = finished.get(key);
    if (known) return known;
    hasLeft.throwIfAborted();
    const current = underWay.get(key);
    const conversion = current && !current.stop.signal.aborted ? current : start(key, format, source, current);
    conversion.waiting += 1;
    hasLeft.addEventListener("abort", () => leave(conversion));
    return conversion.result;
  };

  /** What all have left may come to its end all the same, and that is sooner there than anything new. */
  function start(key: string, format: ConvertibleFormat, source: PreviewSource, left?: Conversion): Conversion {
    const stop = new AbortController();
    const begin = () => convert(format, source, stop.signal);
    const result = (left ? left.result.catch(begin) : begin()).then((converted) => {
      finished.set(key, converted);
      return converted;
    });
    const conversion = { result, waiting: 0, stop };
    underWay.set(key, conversion);
    const forget = () => void (underWay.get(key) === conversion && underWay.delete(key));
    result.then(forget, forget);
    return conversion;
  }

  function leave(conversion: Conversion): void {
    conversion.waiting -= 1;
    if (conversion.waiting === 0) conversion.stop.abort(); // who comes now needs a new one
  }
}

function convert(format: ConvertibleFormat, { path, entry, sizeBytes }: PreviewSource, signal: AbortSignal) {
  const run = OWN_THREADS[format] ?? runConversion;
  const timeoutMs = run === runSolidConversion ? solidTimeout(sizeBytes) : undefined;
  return run({ timeoutMs, signal }, format, { path, entry });
}
