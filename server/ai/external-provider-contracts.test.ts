import { expect, test } from "vitest";
import { createExternalProviderContracts } from "./external-provider-contracts.ts";

const { get, list, validateRequest, validateResult } = createExternalProviderContracts();
const languages = { sourceLanguage: "zh-Hans-CN", targetLanguage: "en" };
const picture = { assetId: "a:1.b", mimeType: "image/png", languageHints: [] };
const product = { productId: "7", title: "花瓶", description: "", imageUrls: ["https://img.example/a%20b.jpg?x=1"] };

type Validate = (capability: never, value: unknown) => object;
const cases: [validate: Validate, capability: string, valid: object, invalid: object[]][] = [
  [
    validateRequest,
    "translation.text",
    { text: "花瓶", ...languages },
    [{ text: "" }, { sourceLanguage: "zh_CN" }, { targetLanguage: "e" }, { token: "x" }, { text: undefined }],
  ],
  [validateResult, "translation.text", { text: "", ...languages }, [{ text: "a".repeat(100_001) }]],
  [
    validateRequest,
    "ocr.image.recognize",
    picture,
    [
      { mimeType: "image/PNG" },
      { assetId: "/a" },
      { languageHints: Array(17).fill("en") },
      { languageHints: Array(1) },
    ],
  ],
  [validateResult, "ocr.image.recognize", { text: "", language: "en" }, [{ language: "" }]],
  [validateRequest, "commerce.taobao.product.read", { productId: "a-_1" }, [{ productId: "a.1" }, { productId: 7 }]],
  [
    validateResult,
    "commerce.taobao.product.read",
    product,
    [
      { title: "" },
      { imageUrls: ["http://img.example/"] },
      { imageUrls: ["https://IMG.example/"] },
      { imageUrls: ["https://img.example"] },
      { imageUrls: ["https://me:secret@img.example/"] },
      { imageUrls: ["https://img.example/#a"] },
      { imageUrls: [`https://img.example/${"a".repeat(2_048)}`] },
    ],
  ],
];
for (const [validate, capability, valid, invalid] of cases) {
  test(`${validate.name} of ${capability} takes exactly what is agreed`, () => {
    const checked = validate(capability as never, valid);
    expect(checked).toStrictEqual(valid);
    expect([checked, ...Object.values(checked)].every(Object.isFrozen)).toBe(true);
    const code = `external_provider_contract_${validate === validateRequest ? "request" : "result"}_invalid`;
    for (const part of invalid) {
      expect(() => validate(capability as never, { ...valid, ...part })).toThrow(expect.objectContaining({ code }));
    }
  });
}

test("the contracts are told to whoever asks", () => {
  expect(list().map(({ capability }) => capability)).toEqual([
    "translation.text",
    "ocr.image.recognize",
    "commerce.taobao.product.read",
  ]);
  expect(get("ocr.image.recognize")).toMatchObject({
    requestFields: ["assetId", "mimeType", "languageHints"],
    resultFields: ["text", "language"],
    limits: { languageHints: 16 },
  });
  expect(() => get("toString" as never)).toThrow("External provider capability is unknown.");
});
