import type { FileState } from "./model-filter-query.ts";

/** What some assets are and which files they have. */
export interface Census {
  assets: number;
  /** The assets of each type and source; those without one stand under the empty text. */
  assetTypes: Counts;
  sources: Counts;
  files(): FileCensus;
}

export interface FileCensus {
  rows: number;
  /** The assets that have at least one file of the format. */
  formats: Counts;
  states: Record<FileState, number>;
}

export type Counts = Map<string, number>;

/** The census of the assets that remain when a part is taken away from the whole. */
export function subtractCensus(whole: Census, part: Census): Census {
  return {
    assets: whole.assets - part.assets,
    assetTypes: subtractCounts(whole.assetTypes, part.assetTypes),
    sources: subtractCounts(whole.sources, part.sources),
    files: once(() => subtractFiles(whole.files(), part.files())),
  };
}

export function addCount(counts: Counts, value: string, count: number): void {
  counts.set(value, (counts.get(value) ?? 0) + count);
}

/** Counting files takes the most time, and not every reader asks for them. */
export function once<Value>(read: () => Value): () => Value {
  let known: { value: Value } | undefined;
  return () => {
    known ??= { value: read() };
    return known.value;
  };
}

function subtractFiles(whole: FileCensus, part: FileCensus): FileCensus {
  return {
    rows: whole.rows - part.rows,
    formats: subtractCounts(whole.formats, part.formats),
    states: {
      local: whole.states.local - part.states.local,
      remote: whole.states.remote - part.states.remote,
      none: whole.states.none - part.states.none,
    },
  };
}

function subtractCounts(whole: Counts, part: Counts): Counts {
  const rest = [...whole].map(([value, count]) => [value, count - (part.get(value) ?? 0)] as const);
  return new Map(rest.filter(([, count]) => count > 0));
}
