/** How long things took, in milliseconds, and under which name the browser's network view shows it. */
const METRICS = {
  waitMs: "qz_wait",
  queueMs: "qz_queue",
  producerMs: "qz_producer",
  readMs: "qz_read",
  parseMs: "qz_parse",
  typedArrayMs: "qz_typed",
  base64Ms: "qz_base64",
  jsonMs: "qz_json",
} as const;

type Duration = keyof typeof METRICS;
const DURATIONS = Object.keys(METRICS) as Duration[];

/** What the thread that makes a payload measures itself. */
export type WorkerTimings = Record<"readMs" | "parseMs" | "typedArrayMs" | "base64Ms" | "jsonMs", number>;

/** What a caller learns about his own request; nothing in it tells which file it was about. */
type TimingNotice = Readonly<{ cacheHit: 0 | 1 } & Partial<Record<Duration, number>>>;
export type OnTiming = (notice: TimingNotice) => void;

const MAX_DURATION_MS = 3_600_000;

/** Hands on those timings that are durations. */
export function notifyTiming(onTiming: OnTiming | undefined, { cacheHit, ...timings }: TimingNotice): void {
  const durations = DURATIONS.filter((key) => validDuration(timings[key])).map((key) => [key, timings[key]]);
  try {
    onTiming?.(Object.freeze({ cacheHit, ...Object.fromEntries(durations) }));
  } catch {
    // Whoever only measures must not spoil a preview.
  }
}

/** The value of a `Server-Timing` header. */
export function serverTiming({ cacheHit, ...timings }: TimingNotice): string {
  const durations = DURATIONS.filter((key) => timings[key] !== undefined);
  const metrics = durations.map((key) => `${METRICS[key]};dur=${timings[key]!.toFixed(3)}`);
  return [cacheHit === 1 ? "qz_cache_hit" : "qz_cache_miss", ...metrics].join(",");
}

function validDuration(value: unknown): boolean {
  return typeof value === "number" && value >= 0 && value <= MAX_DURATION_MS;
}
