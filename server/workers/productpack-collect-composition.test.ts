/*
 * Runs the collector workers against a real test library: a task is added as a row, a worker takes
 * it, and the row is read again once it has ended. Only the outermost part, the browser collector
 * or the service's client, is replaced. The later tests cover what is refused while a worker is
 * put together.
 */
import type { Database } from "better-sqlite3";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { addJobRow, readJobRow } from "../../testing/jobs.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { createCapabilityRuntime } from "../tasks/capability-runtime.ts";
import {
  createProductpackBrowserComposition,
  createProductpackCollectComposition,
  createProductpackCompatibleComposition,
} from "./productpack-collect-composition.ts";

const type = "commerce.taobao.product.read";
const rawProduct = {
  rawVersion: "0.1.0",
  sourceUrl: "https://shop.example/7",
  sourcePlatform: "shop",
  site: {},
  fields: { title: "花瓶" },
  media: [],
  attachments: [],
  fieldSources: {},
  warnings: [],
  evidence: {},
};

let db: Database;
beforeEach(() => {
  db = openTestLibrary();
});
/**
 * A function, because `db` is set anew before each test and has no value yet when the module
 * loads.
 */
const options = () => ({ runtime: createCapabilityRuntime({ db }), intervalMs: 10 });

/** The end of a task that the worker takes. */
async function collect(worker: { start(): boolean; stop(): boolean }, productId: string) {
  // Registered before the start, so the worker is stopped even if an expectation fails.
  onTestFinished(() => void worker.stop());
  const id = addJobRow(db, { type, payload: { productId } });
  worker.start();
  // Waits for either end, so that a failed task shows its error instead of running into the time
  // limit.
  await expect.poll(() => readJobRow(db, id).status, { timeout: 300_000 }).toMatch(/done|failed/);
  const { error, result } = readJobRow(db, id);
  return error ?? JSON.parse(result!);
}

test("a task reads a product, in a browser or from a service", async () => {
  const browserCollector = { collect: async () => rawProduct };
  const browser = createProductpackBrowserComposition({ ...options(), browserCollector });
  const inBrowser = { providerId: "taobao.browser.session", mode: "browser-session", capability: type };
  expect(await collect(browser, "7")).toEqual({ ...inBrowser, rawProduct });
  expect(browser.metadata()).toMatchObject({ ...inBrowser, workerId: "plivora-productpack-collector" });
  // Both workers take the same type of task. Were this one still running, it could take the task
  // meant for the service.
  browser.stop();

  const found = { title: "花瓶", description: "", imageUrls: [] };
  // Gives the request back with the answer, which is how the product number gets into the fields
  // expected below.
  const compatibleClient = { fetchProduct: async (request: { productId: string }) => ({ ...request, ...found }) };
  const service = createProductpackCompatibleComposition({ ...options(), compatibleClient });
  expect(await collect(service, "8")).toMatchObject({
    mode: "compatible-api",
    rawProduct: { fields: { productId: "8", title: "花瓶" } },
  });
});

test("neither a bad product number nor a login gets through", async () => {
  // Tells the two refusals apart, as their messages are the same: "7.1" never reaches the
  // collector, while "7" does and fails by the cookie in its answer.
  const asked: unknown[] = [];
  const browserCollector = {
    collect: async (request: unknown) => {
      asked.push(request);
      return { ...rawProduct, evidence: { cookie: "a=1" } };
    },
  };
  const worker = createProductpackBrowserComposition({ ...options(), browserCollector });
  expect(await collect(worker, "7.1")).toBe("ProductPack collection failed.");
  expect(asked).toEqual([]);
  expect(await collect(worker, "7")).toBe("ProductPack collection failed.");
  expect(asked).toEqual([{ productId: "7" }]);
});

// The missing operation is noticed when the worker is put together, not with its first task.
test("without somebody who reads the products, no collector is put together", () => {
  const browser = () => createProductpackBrowserComposition({ ...options(), browserCollector: {} as never });
  const service = () => createProductpackCompatibleComposition({ ...options(), compatibleClient: undefined as never });
  expect(browser).toThrow("ProductPack browser composition is invalid.");
  expect(service).toThrow("ProductPack compatible composition is invalid.");
});

test("a collector that can't be named isn't put together", () => {
  const implementation = { collect: () => rawProduct };
  const one = { ...options(), mode: "official-api", implementation } as const;
  expect(() => createProductpackCollectComposition({ ...one, providerId: "Mine" })).toThrow(
    "ProductPack collect composition is invalid.",
  );
  // Here `metadata` is an object; the browser and service compositions have a function of that
  // name.
  const { metadata } = createProductpackCollectComposition({ ...one, providerId: "mine" });
  expect(metadata).toMatchObject({ providerId: "mine", mode: "official-api", intervalMs: 10 });
});
