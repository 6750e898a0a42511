import { expect, test, vi } from "vitest";
import {
  createTaobaoBrowserSessionProvider,
  createTaobaoCompatibleApiProvider,
  createTaobaoProviderInterface,
} from "./taobao-providers.ts";

const found = { productId: "a-7", title: "花瓶", description: "", imageUrls: ["https://img.example/a.jpg"] };
const rawProduct = {
  rawVersion: "0.1.0",
  sourceUrl: "https://item.taobao.com/item.htm?id=a-7",
  sourcePlatform: "taobao-compatible-api",
  site: { siteId: "taobao", marketplace: "CN", collectionMode: "compatible-api" },
  fields: { productId: "a-7", title: "花瓶", description: "" },
  media: [{ type: "image", url: "https://img.example/a.jpg" }],
  attachments: [],
  fieldSources: {
    productId: "compatible-api",
    title: "compatible-api",
    description: "compatible-api",
    imageUrls: "compatible-api",
  },
  warnings: [],
  evidence: { source: "compatible-api", validated: true },
};

/** Each provider over somebody who answers this. */
const PROVIDERS = {
  taobao_provider: (collect: () => unknown) =>
    createTaobaoProviderInterface({ id: "mine", mode: "official-api", implementation: { collect } }),
  taobao_browser_session_provider: (collect: () => unknown) =>
    createTaobaoBrowserSessionProvider({ browserCollector: { collect: collect as () => Promise<unknown> } }),
  taobao_compatible_api_provider: (collect: () => unknown) =>
    createTaobaoCompatibleApiProvider({ compatibleClient: { fetchProduct: collect as () => Promise<unknown> } }),
};

test("each provider answers a raw product, and the interface says who has read it", async () => {
  const collect = vi.fn(async () => rawProduct);
  const mine = { providerId: "mine", mode: "official-api", capability: "commerce.taobao.product.read" };
  expect(await PROVIDERS.taobao_provider(collect).collect({ productId: "a-7" })).toEqual({ ...mine, rawProduct });
  expect(await PROVIDERS.taobao_provider(() => rawProduct).collect({ productId: "a-7" })).toMatchObject(mine);
  expect(await PROVIDERS.taobao_browser_session_provider(collect).collect({ productId: "a-7" })).toEqual(rawProduct);
  expect(collect.mock.calls).toEqual([[{ productId: "a-7", capability: mine.capability }], [{ productId: "a-7" }]]);
  const compatible = PROVIDERS.taobao_compatible_api_provider(async () => found);
  expect(await compatible.collect({ productId: "a-7" })).toEqual(rawProduct);
});

for (const [name, create] of Object.entries(PROVIDERS)) {
  test(`${name} tells its own failures and nothing else`, async () => {
    const collect = vi.fn();
    for (const request of [{}, { productId: "a.7" }, { productId: "a-7", page: 1 }]) {
      await expect(create(collect).collect(request)).rejects.toMatchObject({ code: `${name}_request_invalid` });
    }
    expect(collect).not.toHaveBeenCalled();
    const failures: [collect: () => unknown, kind: string][] = [
      [() => Promise.reject(new Error("cookie=secret")), "failed"],
      [
        () => {
          throw new Error("cookie=secret");
        },
        "failed",
      ],
      [async () => ({ ...rawProduct, evidence: { cookie: "" } }), "result_invalid"],
      [async () => ({ ...found, productId: "8" }), "result_invalid"],
    ];
    for (const [collect, kind] of failures) {
      const failure = await create(collect)
        .collect({ productId: "a-7" })
        .catch((error) => error);
      expect([failure.code, failure.message.includes("secret")]).toEqual([`${name}_${kind}`, false]);
    }
  });
}

test("who should take the time to look, and doesn't, isn't believed", async () => {
  const browser = PROVIDERS.taobao_browser_session_provider(() => rawProduct);
  await expect(browser.collect({ productId: "a-7" })).rejects.toThrow("result is invalid");
  const client = PROVIDERS.taobao_compatible_api_provider(() => found);
  await expect(client.collect({ productId: "a-7" })).rejects.toThrow("collection failed.");
});

test("a provider needs an id that others can store", () => {
  const implementation = { collect: () => rawProduct };
  expect(() => createTaobaoProviderInterface({ id: "Mine", mode: "official-api", implementation })).toThrow(
    "Taobao provider configuration is invalid.",
  );
});
