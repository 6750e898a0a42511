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
  /** How many have asked for it and are still there. */
  waiting: number;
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
    const conversion = underWay.get(key) ?? start(key, format, source);
    conversion.waiting += 1;
    hasLeft.addEventListener("abort", () => {
      conversion.waiting -= 1;
    });
    return conversion.result;
  };

  function start(key: string, format: ConvertibleFormat, source: PreviewSource): Conversion {
    const conversion: Conversion = { result: convertAndKeep(), waiting: 0 };
    underWay.set(key, conversion);
    return conversion;

    async function convertAndKeep(): Promise<Uint8Array> {
      try {
        const converted = await convert(format, source, () => conversion.waiting > 0);
        finished.set(key, converted);
        return converted;
      } finally {
        underWay.delete(key);
      }
    }
  }
}

function convert(format: ConvertibleFormat, { path, entry, sizeBytes }: PreviewSource, isWanted: () => boolean) {
  const run = OWN_THREADS[format] ?? runConversion;
  const timeoutMs = run === runSolidConversion ? solidTimeout(sizeBytes) : undefined;
  return run({ timeoutMs, isWanted }, format, { path, entry });
}
