/*
 * Times one preview load at a time, from its beginning to the first submitted frame that holds its
 * geometry. A load is known by its generation number: `begin` replaces whatever was pending, and
 * later calls for another generation change nothing. `attach` has to come before `submitted`,
 * which reports only for the very object that was attached. The clock and the receiver of the
 * report are passed in.
 */
import type { BufferGeometry, Mesh, Object3D } from "three";

const STAGES = ["requestReadyMs", "decodeMs", "normalsMs", "boundsMs", "volumeMs", "partsBuildMs", "fitMs"] as const;
const LONGEST_STAGE_MS = 3_600_000;

type PreviewStages = Partial<Record<(typeof STAGES)[number], number>>;
interface PreviewTiming extends PreviewStages {
  sequence: number;
  firstGeometrySubmitMs: number;
}

interface PendingPreview {
  generation: number;
  start: number;
  object: Object3D | null;
  stages: PreviewStages;
}

/** Measures how long it takes from the start of a load to the first frame that draws its geometry. */
export function createPreviewTimingProbe(now: () => number, report: (timing: PreviewTiming) => void) {
  let pending: PendingPreview | null = null;
  let sequence = 0;
  // Null for a load that has been replaced, cancelled or already reported, so its late callbacks
  // can't touch the newer one.
  const ofGeneration = (generation: number) => (pending?.generation === generation ? pending : null);
  return { begin, attach, cancel, elapsed, stages, submitted };

  function begin(generation: number): void {
    pending = { generation, start: now(), object: null, stages: {} };
  }

  // An object without a drawable triangle is not taken, so a frame that shows it doesn't end the
  // measurement.
  function attach(generation: number, object: Object3D): void {
    const preview = ofGeneration(generation);
    if (preview && hasGeometry(object)) preview.object = object;
  }

  // Without an argument it drops whatever is pending.
  function cancel(generation = pending?.generation): void {
    if (pending?.generation === generation) pending = null;
  }

  function elapsed(generation: number): number | null {
    const preview = ofGeneration(generation);
    return preview && now() - preview.start;
  }

  function stages(generation: number, values: PreviewStages): void {
    const preview = ofGeneration(generation);
    for (const stage of STAGES) {
      // A missing stage becomes NaN, which fails both comparisons below and so is left out, as are
      // negative and infinite values.
      const value = values[stage] ?? Number.NaN;
      if (preview && value >= 0 && value <= LONGEST_STAGE_MS) preview.stages[stage] = toMicroseconds(value);
    }
  }

  function submitted(object: Object3D | null): void {
    if (!pending?.object || pending.object !== object) return;
    const { start, stages } = pending;
    // Cleared before the report, so that further frames of the same object report nothing.
    pending = null;
    const firstGeometrySubmitMs = toMicroseconds(now() - start);
    if (firstGeometrySubmitMs > 0) report({ sequence: ++sequence, firstGeometrySubmitMs, ...stages });
  }
}

function hasGeometry(object: Object3D): boolean {
  let isFound = false;
  object.traverseVisible((part) => {
    const geometry: BufferGeometry | undefined = (part as Mesh).isMesh ? (part as Mesh).geometry : undefined;
    const points = geometry?.getAttribute("position")?.count ?? 0;
    // Without an index the vertices form the triangles themselves, so the 3 stands in and only the
    // vertex count decides.
    isFound ||= points >= 3 && (geometry?.index?.count ?? 3) >= 3;
  });
  return isFound;
}

/**
 * Keeps three decimals of the milliseconds: 12.34567 becomes 12.346.
 */
function toMicroseconds(milliseconds: number): number {
  return Math.round(milliseconds * 1000) / 1000;
}
