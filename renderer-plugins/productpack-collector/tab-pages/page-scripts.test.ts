import { afterEach, expect, test, vi } from "vitest";
import type { PageSnapshot } from "../page-snapshot.ts";
import { readPage } from "./page-scripts.ts";

afterEach(() => vi.unstubAllGlobals());

const read = (...stateNames: string[]): PageSnapshot => JSON.parse(readPage(stateNames));

test("of a shop's data, logins, functions, elements and all that is too long or too deep stay behind", () => {
  const shared = { name: "Mug" };
  vi.stubGlobal("state", {
    product: {
      shared,
      again: shared,
      accessToken: "x",
      buy() {},
      picture: document.createElement("img"),
      page: window,
    },
    Cookies: "a=1",
  });
  vi.stubGlobal("long", ["x".repeat(180_000)]);
  vi.stubGlobal("many", Array(200_000).fill(0));
  vi.stubGlobal("deep", JSON.parse("[".repeat(20_000) + "]".repeat(20_000)));
  const { pageBridge } = read("state.product", "state", "long", "many", "deep", "absent.member");
  const product = { shared: { name: "Mug" } };
  expect(pageBridge!.states).toEqual([
    { name: "state.product", value: product },
    { name: "state", value: { product } },
  ]);
});

test("one answer that is nested too deeply doesn't keep the page back, and links in drawings don't either", () => {
  document.body.innerHTML = `<img src="data:image/png;base64,AA"><img src="https://mugs.example/red.png" title=" Red  mug ">
    <svg><a href="/drawn">Drawn</a></svg><a href="https://mugs.example/blue">Blue</a>`;
  const entries = [{ body: JSON.parse("[".repeat(20_000) + "]".repeat(20_000)) }, { body: { sku: "M" } }];
  vi.stubGlobal("__PLIVORA_PRODUCTPACK_NETWORK_CAPTURE__", { entries });
  const { images, links, networkCaptures } = read();
  expect(networkCaptures).toEqual([{ body: { sku: "M" } }]);
  expect(images).toMatchObject([{ url: "https://mugs.example/red.png", alt: "Red mug", index: 1 }]);
  expect(links!.map(({ text }) => text)).toContain("Blue");
});
