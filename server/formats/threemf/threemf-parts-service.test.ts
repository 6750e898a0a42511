import { EventEmitter } from "node:events";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { Worker } from "node:worker_threads";
import { expect, test, vi } from "vitest";
import {
  createThreeMfPartsService,
  type LoadOptions,
  type PartsServiceOptions,
  type PartsWorkerData,
} from "./threemf-parts-service.ts";

/** Stands in for a thread: the test says when it answers and when it is gone. */
class FakeWorker extends EventEmitter {
  terminate = vi.fn(async () => 1);
  readonly data: PartsWorkerData;
  constructor(data: PartsWorkerData) {
    super();
    this.data = data;
  }
  answer(text: string) {
    this.emit("message", { id: this.data.id, body: Buffer.from(text), timings: { readMs: 1, parseMs: Number.NaN } });
    this.emit("exit", 0);
  }
}

function openService(options: PartsServiceOptions = {}) {
  const workers: FakeWorker[] = [];
  const service = createThreeMfPartsService({
    ...options,
    workerFactory: (data) => {
      const worker = new FakeWorker(data);
      workers.push(worker);
      return worker as unknown as Worker;
    },
  });
  const load = (path: string, loadOptions?: LoadOptions) =>
    service
      .load({ path, size: 1, mtimeMs: 1 }, loadOptions)
      .then((body) => Buffer.from(body).toString())
      .catch((error) => error.code);
  return { ...service, load, workers };
}

test("requests for one file share a worker, and its answer is kept", async () => {
  const { load, workers, snapshot } = openService();
  const onTiming = vi.fn();
  const answers = Promise.all([load("a"), load("a", { onTiming })]);
  workers[0]!.answer("parts");
  expect(await answers).toEqual(["parts", "parts"]);
  expect(onTiming.mock.calls).toEqual([
    [{ cacheHit: 0, readMs: 1, queueMs: 0, producerMs: expect.any(Number), waitMs: expect.any(Number) }],
  ]);
  expect(await load("a", { onTiming })).toBe("parts");
  expect(onTiming).toHaveBeenLastCalledWith({ cacheHit: 1, waitMs: expect.any(Number) });
  expect(snapshot()).toMatchObject({ started: 1, cacheHits: 1, active: 0, cacheBytes: 5, jobs: [] });
});

test("a job goes on for those who stay, and its place is free only when its worker is gone", async () => {
  const { load, workers, snapshot } = openService({ concurrency: 1 });
  const [one, other] = [new AbortController(), new AbortController()];
  const answers = [load("a", { signal: one.signal }), load("a", { signal: other.signal })];
  one.abort();
  expect(await answers[0]).toBe("THREEMF_CANCELLED");
  expect(workers[0]!.terminate).not.toHaveBeenCalled();

  other.abort();
  expect(workers[0]!.terminate).toHaveBeenCalledOnce();
  const again = load("a");
  const another = load("b");
  expect(snapshot()).toMatchObject({ active: 1, queued: 2 });
  workers[0]!.emit("exit", 1);
  workers[1]!.answer("second try");
  workers[2]!.answer("b");
  expect(await Promise.all([again, another])).toEqual(["second try", "b"]);
});

test("a job whose predecessor is still ending lets others pass", async () => {
  const { load, workers } = openService({ concurrency: 2 });
  const leaving = new AbortController();
  void load("a", { signal: leaving.signal });
  leaving.abort();
  void load("a");
  void load("b");
  expect(workers.map(({ data }) => data.path)).toEqual(["a", "b"]);
  workers[0]!.emit("exit", 1);
  expect(workers.map(({ data }) => data.path)).toEqual(["a", "b", "a"]);
});

test("too many waiting files are refused, but not a file that is being read or kept", async () => {
  const { load, workers } = openService({ concurrency: 1, maxQueue: 1 });
  const kept = load("kept");
  workers[0]!.answer("kept");
  await kept;
  void load("a");
  void load("b");
  expect(await load("c")).toBe("THREEMF_BUSY");
  expect(await load("kept")).toBe("kept");
  const joined = load("a");
  workers[1]!.answer("a");
  expect(await joined).toBe("a");
});

test("the deadline counts the time in the queue too", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const { load, workers } = openService({ concurrency: 1 });
    const answers = [load("running"), load("queued")];
    vi.advanceTimersByTime(60_000);
    expect(await answers[1]).toBe("THREEMF_TIMEOUT");
    workers[0]!.emit("exit", 1);
    expect(await answers[0]).toBe("THREEMF_TIMEOUT");
    expect(workers).toHaveLength(1);
  } finally {
    vi.useRealTimers();
  }
});

const endings: Record<string, [end: (worker: FakeWorker) => void, code: string]> = {
  "runs out of memory": [(worker) => worker.emit("error", new Error("heap")), "THREEMF_WORKER_FAILED"],
  "ends without an answer": [() => {}, "THREEMF_WORKER_FAILED"],
  "finds no such entry": [
    (worker) => worker.emit("message", { id: worker.data.id, error: "THREEMF_ENTRY_MISSING" }),
    "THREEMF_ENTRY_MISSING",
  ],
  "answers for another job": [
    (worker) => worker.emit("message", { id: "other", body: Buffer.from("parts") }),
    "THREEMF_WORKER_FAILED",
  ],
};
for (const [name, [end, code]] of Object.entries(endings)) {
  test(`a worker that ${name} fails its job`, async () => {
    const { load, workers } = openService();
    const answer = load("a");
    end(workers[0]!);
    workers[0]!.emit("exit", 0);
    expect(await answer).toBe(code);
  });
}

test("answers are kept while they are few and small enough", async () => {
  const { load, workers, snapshot } = openService({ cacheBytes: 10, maxEntries: 2 });
  for (const [path, text] of Object.entries({ a: "1234", b: "1234", huge: "12345678901", c: "1" })) {
    const answer = load(path);
    workers.at(-1)!.answer(text);
    expect(await answer).toBe(text);
  }
  expect(snapshot().cacheBytes).toBe(5);
  expect(await load("b")).toBe("1234");
});

test("closing waits for the workers and refuses everybody", async () => {
  const { load, workers, close } = openService();
  const answer = load("a");
  let isClosed = false;
  const closed = close().then(() => {
    isClosed = true;
  });
  await nextTurn();
  expect(isClosed).toBe(false);
  workers[0]!.emit("exit", 1);
  await closed;
  expect(await Promise.all([answer, load("a")])).toEqual(["THREEMF_CLOSED", "THREEMF_CLOSED"]);
});
