import { createParseCache } from "../../files/parse-cache.ts";
import { createJobRunner } from "../../files/worker-jobs.ts";
import type { Conversions, SourceFile } from "./conversion-worker.ts";

export type ConvertibleFormat = keyof Conversions;

export interface PreviewSource extends SourceFile {
  /** Names the file among those that were converted. */
  key: string;
  /** Of the file or of the archive that it lies in. */
  modifiedMs: number;
}

const WORKER = "server/previews/converters/conversion-worker";
const SOLID_FORMATS: readonly ConvertibleFormat[] = ["step", "iges", "fcstd"];

const runConversion = createJobRunner<Conversions>(WORKER);
/** Solids get a thread of their own: they can take minutes, and what reads them takes seconds to start. */
const runSolidConversion = createJobRunner<Conversions>(WORKER, { timeoutMs: 5 * 60_000, idleMs: 5 * 60_000 });

/** Answers how to convert files for the page, one after the other beside the server, and keeps the latest results. */
export function createPreviewConverter() {
  const finished = createParseCache<Uint8Array>();
  const underWay = new Map<string, Promise<Uint8Array>>();
  return async function convertForPreview(format: ConvertibleFormat, source: PreviewSource): Promise<Uint8Array> {
    const { key, modifiedMs } = source;
    const known = finished.get(key, modifiedMs) ?? underWay.get(`${modifiedMs} ${key}`);
    if (known) return known;
    const conversion = convert(format, source).finally(() => underWay.delete(`${modifiedMs} ${key}`));
    underWay.set(`${modifiedMs} ${key}`, conversion);
    const result = await conversion;
    finished.set(key, modifiedMs, result);
    return result;
  };
}

function convert(format: ConvertibleFormat, { path, entry }: PreviewSource): Promise<Uint8Array> {
  const run = SOLID_FORMATS.includes(format) ? runSolidConversion : runConversion;
  return run(format, { path, entry });
}
