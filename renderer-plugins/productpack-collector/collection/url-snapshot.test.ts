import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createCollectorApi } from "../collector-api-stand-in.ts";
import { fetchUrlSnapshot } from "./url-snapshot.ts";

const PAGE = "https://mugs.example/products/red";
const DATA = `${PAGE}.js`;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** How long it took, and what was asked, beside what came of it. */
async function read(url: string, answers: Parameters<typeof createCollectorApi>[0]) {
  const api = createCollectorApi(answers);
  const start = Date.now();
  const outcome = fetchUrlSnapshot(api, url).catch((error: Error) => error.message);
  await vi.runAllTimersAsync();
  const asked = api.network.fetch.mock.calls.map(([address]) => address);
  return { snapshot: await outcome, asked, waitedMs: Date.now() - start };
}

test("a store's own record of a product makes its page needless", async () => {
  const { snapshot, asked } = await read(PAGE, { [DATA]: { title: "Red mug" } });
  expect(snapshot).toMatchObject({ url: PAGE, title: "Red mug", html: "" });
  expect(asked).toEqual([DATA]);
});

test("a login in the address goes neither to the shop nor into the product", async () => {
  const { snapshot, asked } = await read(PAGE.replace("://", "://me:secret@"), { [DATA]: { title: "Red mug" } });
  expect(snapshot).toMatchObject({ url: PAGE });
  expect(asked).toEqual([DATA]);
});

const refusals = [
  { answer: 429, error: "HTTP 429", waitedMs: 3000 },
  { answer: 404, error: "HTTP 404", waitedMs: 0 },
  { answer: undefined, error: `${DATA} is out of reach`, waitedMs: 3000 },
];
test.each(refusals)("without that record the page is read: $error", async ({ answer, error, waitedMs }) => {
  const answers = { [PAGE]: "<h1>Mug</h1>", ...(answer && { [DATA]: answer }) };
  const outcome = await read(PAGE, answers);
  const payloads = { shopifyProductJson: { url: DATA, error } };
  expect(outcome).toMatchObject({ snapshot: { html: "<h1>Mug</h1>", platformPayloads: payloads }, waitedMs });
  expect(outcome.asked).toEqual([DATA, DATA, DATA, PAGE]);
});

test("a page that leads elsewhere, or is gone, is a failure and no product", async () => {
  for (const status of [301, 404]) {
    expect(await read("https://mugs.example/red", { "https://mugs.example/red": status })).toMatchObject({
      snapshot: `HTTP ${status}`,
    });
  }
});

test("an eBay item is read without its description when that can't be had", async () => {
  const url = "https://www.ebay.com/itm/100000000001";
  const { snapshot, asked } = await read(url, { [url]: "<h1>Vase</h1>" });
  const [, description] = asked;
  const failure = { url: description, html: "", error: `${description} is out of reach` };
  expect(snapshot).toMatchObject({ html: "<h1>Vase</h1>", platformPayloads: { ebayDescriptionHtml: failure } });
});
