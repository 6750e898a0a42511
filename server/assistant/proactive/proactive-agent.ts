/*
 * Gathers the ids of newly created assets until arrivals pause, then stores them as one job in the
 * database. A single loop takes these jobs one by one, waits for an idle machine, runs the
 * detectors over the assets that are still live, and stores and emits a suggestion for each
 * finding. Since batches are jobs, one that was cut short by the end of the program is taken up
 * again at the next start.
 */
import type { EmitEvent, EventBus } from "../../core/event-bus.ts";
import type { EventEnvelope } from "../../core/event-envelope.ts";
import { type ThinAssetRecord, tryParse } from "../../db/asset-record.ts";
import { createTurnTaking } from "../../db/turn-taking.ts";
import type { JobRow } from "../../tasks/batch-task.ts";
import { addJob, endJob, returnBegunJobs } from "../../tasks/job-queue.ts";
import { takeNextJob } from "../../tasks/next-job.ts";
import { detectCluster } from "./cluster-detection.ts";
import { detectDamage } from "./damage-detection.ts";
import { detectDuplicates } from "./duplicate-detection.ts";
import { waitForIdle } from "./idle-machine.ts";
import type { DetectionServices, Detector, Noticed } from "./noticed.ts";
import { ensureSuggestionSchema, type SuggestionImpact, storeSuggestion } from "./suggestions.ts";

interface Services extends DetectionServices {
  emitEvent: EmitEvent;
  _inMemBus: EventBus;
}

/**
 * The job type under which batches are queued, taken and handed back; jobs stored under another
 * name would not be found.
 */
const ANALYSIS = "proactive_analyze";
const BATCH_WINDOW_MS = 5_000;
/**
 * A lone asset is not analysed, not even for duplicates among the older ones.
 */
const MIN_BATCH_SIZE = 2;

/** In the order in which their suggestions are made. */
const DETECTORS: readonly Detector[] = [detectDuplicates, detectCluster, detectDamage];

/**
 * Looks at assets that have arrived together, once it is quiet, and suggests what could be done with them. It changes none
 * of them. Answers how to stop.
 */
export function initProactiveAgent(
  services: Services,
  { batchWindowMs = BATCH_WINDOW_MS, untilIdle = waitForIdle } = {},
): () => void {
  const { db, emitEvent, _inMemBus } = services;
  // As a set, it counts an asset that is announced twice once, which matters for MIN_BATCH_SIZE.
  let arrived = new Set<string>();
  let quiet: NodeJS.Timeout | undefined;
  let isWorking = false;

  ensureSuggestionSchema(db);
  returnBegunJobs(db, ANALYSIS); // the program ended in the middle of them
  _inMemBus.subscribe("model.created", noteArrival);
  // Has to follow the return of begun jobs: it takes up what they left, and a later return would
  // hand back the job that this loop is working on.
  void workOffBatches();
  console.log("[ProactiveAgent] Initialised — watching for batch imports");
  // Ids that still wait for their batch to close are dropped on stopping, while a loop that is
  // already running goes on.
  return () => {
    _inMemBus.unsubscribe("model.created", noteArrival);
    clearTimeout(quiet);
  };

  function noteArrival({ payload }: EventEnvelope): void {
    // Object() turns a missing payload into an empty object, so that taking it apart can't throw.
    const { id } = Object(payload);
    if (!id) return;
    arrived.add(id);
    clearTimeout(quiet);
    // Each arrival starts the window afresh: with 5,000 ms, arrivals at 0 s and 4 s close together
    // at 9 s.
    quiet = setTimeout(closeBatch, batchWindowMs);
  }

  function closeBatch(): void {
    const ids = [...arrived];
    // Emptied before the size is checked, so a lone asset is not carried over into the next batch.
    arrived = new Set();
    if (ids.length < MIN_BATCH_SIZE) return;
    try {
      addJob(db, { type: ANALYSIS, priority: 10, payload: { ids } });
    } catch (error) {
      console.warn("[ProactiveAgent] enqueue failed:", (error as Error).message);
    }
    void workOffBatches();
  }

  async function workOffBatches(): Promise<void> {
    // The flag is set before the first await, so two calls can't both get past here. A job queued
    // meanwhile is found when the running loop asks for the next one.
    if (isWorking) return;
    isWorking = true;
    try {
      for (let job = takeNext(); job; job = takeNext()) await analyze(job);
    } catch (error) {
      // After the server has stopped there is nothing to read from.
      if (db.open) console.warn("[ProactiveAgent] pipeline error:", (error as Error).message);
    } finally {
      isWorking = false;
    }
  }

  function takeNext(): JobRow | undefined {
    return takeNextJob(db, ANALYSIS, "running");
  }

  /** A batch that fails holds up no other. */
  async function analyze({ id, payload }: JobRow): Promise<void> {
    try {
      await untilIdle();
      // All detectors have finished before the first suggestion is stored, so the order follows
      // DETECTORS and not their speed.
      for (const noticed of await detectAll(services, tryParse(payload, { ids: [] }).ids)) suggest(noticed);
      endJob(db, id, { status: "done", error: null });
    } catch (error) {
      const { message } = error as Error;
      // Nothing can be written to a closed database. The job stays marked as begun, and the next
      // start returns it to the queue.
      if (!db.open) return;
      console.warn("[ProactiveAgent] pipeline error:", message);
      endJob(db, id, { status: "error", error: message });
    }
  }

  function suggest({ surplus = [], ...noticed }: Noticed): void {
    // The surplus serves for the figures only; it is split off so that whole asset records are
    // neither stored nor emitted.
    const impact = computeImpact(services, noticed.affectedIds.length, surplus);
    emitEvent("agent.suggestion", "agent", "proactive", storeSuggestion(db, { ...noticed, impact }));
  }
}

async function detectAll(services: DetectionServices, ids: readonly string[]): Promise<Noticed[]> {
  const batch = await readLiveAssets(services, ids);
  // One detector that fails must not cost the findings of the others, which Promise.all would do.
  const looks = await Promise.allSettled(DETECTORS.map((detect) => detect(services, batch)));
  return looks.flatMap((look) => {
    if (look.status === "fulfilled") return look.value ?? [];
    console.warn("[ProactiveAgent] detection failed:", look.reason?.message);
    return [];
  });
}

async function readLiveAssets({ getModelById }: DetectionServices, ids: readonly string[]): Promise<ThinAssetRecord[]> {
  const assets: ThinAssetRecord[] = [];
  const giveWay = createTurnTaking(); // an import may have brought thousands
  for (const id of ids) {
    await giveWay();
    const asset = getModelById(id);
    // Assets may have been deleted while the job waited in the queue.
    if (asset && !asset.deleted) assets.push(asset);
  }
  return assets;
}

/** Of what is there twice, one copy is kept; nothing else can be spared. */
function computeImpact(
  { db }: DetectionServices,
  affectedCount: number,
  surplus: readonly ThinAssetRecord[],
): SuggestionImpact {
  const beforeCount = db.prepare<[], number>("SELECT COUNT(*) FROM models WHERE deleted = 0").pluck().get()!;
  // A size that is missing or no number counts as 0; otherwise the sum would become NaN.
  const sizes = surplus.flatMap(({ files }) => files.map(({ size }) => Number(size) || 0));
  // With 10 live assets and one group of 3 equal ones, the surplus is 2: afterCount is 8 and
  // affectedCount 3.
  return {
    beforeCount,
    afterCount: beforeCount - surplus.length,
    spaceRecoveredBytes: sizes.reduce((sum, size) => sum + size, 0),
    affectedCount,
  };
}
