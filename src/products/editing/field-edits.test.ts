import { expect, test } from "vitest";
import { normalizeProductPackProperties } from "../../../common/product/product-record.ts";
import { describeAttributesProblem, parseAttributes } from "./attributes-text.ts";
import { collectEdits, fieldText } from "./field-edits.ts";

const record = normalizeProductPackProperties({
  title: "Lamp",
  price: 5,
  tags: ["a", "b"],
  attributes: { sizes: ["S", "M"], material: "PLA" },
  logistics: { weightG: 120, packageSize: "20x20" },
});

const edits: [what: string, changed: Record<string, string>, edit: object][] = [
  ["nothing of what was left alone", { price: "12.50" }, { metadata: { price: 12.5 }, clearFields: [] }],
  ["a field that was emptied", { price: "", title: "" }, { metadata: {}, clearFields: ["price"] }],
  ["tags that hold only separators", { tags: " ,; " }, { metadata: {}, clearFields: ["tags"] }],
  [
    "logistics with what the form doesn't show",
    { shipsFrom: "CN", weightG: "" },
    { metadata: { logistics: { packageSize: "20x20", shipsFrom: "CN" } }, clearFields: ["logistics.weightG"] },
  ],
  [
    "a platform, for which the product is then meant",
    { platform: "etsy" },
    { metadata: { platform: "etsy", platformIntent: ["etsy"] }, clearFields: [] },
  ],
  [
    "all attributes, so that removed ones stay away, and lists as lists",
    { attributes: '{ "sizes": ["S", "M"], "colour": "red" }' },
    { metadata: { attributes: { sizes: ["S", "M"], colour: "red" } }, clearFields: ["attributes"] },
  ],
];
for (const [what, changed, edit] of edits) {
  test(`an edit sends ${what}`, () => {
    expect(JSON.parse(JSON.stringify(collectEdits(record, new Map(Object.entries(changed)))))).toEqual(edit);
  });
}

test("attributes that were only looked at stay as they are", () => {
  expect(collectEdits(record, new Map([["attributes", fieldText(record, "attributes")]])).metadata).toEqual({
    attributes: record.attributes,
  });
});

const attributes: [text: string, attributes: object | null][] = [
  ['{"a": 1, "b": "", "c": null, "d": [2]}', { a: "1", d: "[2]" }],
  ['{"a": 1,}', null],
  ["colour=black\n\nMaterial: PLA=strong\nnothing:\nlamp", { colour: "black", Material: "PLA=strong" }],
  ["材质：PLA\n颜色＝黑：色", { 材质: "PLA", 颜色: "黑：色" }],
  ['["a"]', {}],
  ["", {}],
];
for (const [text, expected] of attributes) {
  test(`${JSON.stringify(text)} is read as ${JSON.stringify(expected)}`, () => {
    expect(parseAttributes(text)).toEqual(expected);
  });
}

const problems: [text: string, said: string][] = [
  ["Material: PLA\n\n颜色 黑", "“颜色 黑”"],
  ['["a"]', '“["a"]”'],
  ['{"a": 1,}', "JSON"],
  ["材质：PLA\ncolour=black\n", ""],
  ['{"a": ""}', ""],
];
for (const [text, said] of problems) {
  test(`${JSON.stringify(text)} is ${said ? "refused, and why is said" : "saved"}`, () => {
    const problem = describeAttributesProblem(text);
    expect([problem !== "", problem.includes(said)]).toEqual([said !== "", true]);
  });
}
