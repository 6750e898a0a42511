import { expect, test } from "vitest";
import { createStructuredOutputValidator } from "./structured-output.ts";

const parse = (schema: object, source: string) => createStructuredOutputValidator({ schema }).parse(source);
const strict = { type: "object", properties: { title: { type: "string" } }, required: ["title"] };
const nested = (depth: number) => "[".repeat(depth) + "]".repeat(depth);
const numbers = (count: number) => `[${Array(count).fill(1).join()}]`;

const accepted: [schema: object, source: string][] = [
  [{ type: "string", minLength: 1, maxLength: 2 }, '"😀红"'],
  [{ type: "integer", minimum: 0.5 }, "3.0"],
  [{ type: "null", enum: [null] }, "null"],
  [{ type: "array", items: { type: "boolean" }, maxItems: 2 }, "[true, false]"],
  [strict, '{ "title": "Dragon", "price": { "Constructor": [1] } }'],
  [{ type: "array" }, numbers(9_999)],
  [{ type: "array" }, nested(65)],
];
for (const [schema, source] of accepted) {
  test(`${source.slice(0, 60)} is read`, () => {
    const value = parse(schema, source);
    expect(value).toEqual(JSON.parse(source));
    expect(Object.isFrozen(value)).toBe(true);
  });
}

const closed = { ...strict, additionalProperties: false };
const refused: [schema: object, source: string, code: string][] = [
  [{ type: "string" }, "Here is your listing:", "invalid_json"],
  [{ type: "string" }, "", "invalid_json"],
  [{ type: "string" }, `"${"红".repeat(350_000)}"`, "too_large"],
  [{ type: "string", maxLength: 1 }, '"红深"', "validation_failed"],
  [{ type: "integer" }, "3.5", "validation_failed"],
  [{ type: "number" }, "1e999", "validation_failed"],
  [{ type: "number", enum: [0] }, "-0", "validation_failed"],
  [{ type: "array", items: { type: "string" } }, '["a", 1]', "validation_failed"],
  [{ type: "array" }, numbers(10_000), "validation_failed"],
  [{ type: "array" }, nested(66), "validation_failed"],
  [closed, '{ "title": "a", "note": "" }', "validation_failed"],
  [closed, '{ "title": "a", "api_key": "" }', "forbidden"],
  [closed, '{ "api_key": "" }', "validation_failed"],
  [strict, '{ "title": "a", "more": [{ "Client-Secret": 1 }] }', "forbidden"],
  [strict, '{ "title": "a", "__proto__": {} }', "forbidden"],
];
for (const [schema, source, code] of refused) {
  test(`${source.slice(0, 60)} is refused: ${code}`, () => {
    expect(() => parse(schema, source)).toThrow(expect.objectContaining({ code: `structured_output_${code}` }));
  });
}

test("a schema that says more than is understood, or contradicts itself, is refused", () => {
  const chain = (length: number): object =>
    length === 1 ? { type: "array" } : { type: "array", items: chain(length - 1) };
  const schemas = [
    null,
    {},
    { type: ["string", "null"] },
    { type: "string", format: "date" },
    { type: "number", maxLength: 1 },
    { type: "string", minLength: 5, maxLength: 2 },
    { type: "integer", enum: [1.5] },
    { type: "string", enum: [] },
    { type: "object", enum: [{}] },
    { type: "object", required: ["title"] },
    { ...strict, required: ["title", "title"] },
    { ...strict, additionalProperties: {} },
    { type: "object", properties: { title: "string" } },
    chain(66),
  ];
  for (const schema of schemas) {
    const invalid = expect.objectContaining({ code: "structured_output_config_invalid" });
    expect(() => createStructuredOutputValidator({ schema })).toThrow(invalid);
  }
  expect(() => createStructuredOutputValidator({ schema: chain(65) })).not.toThrow();
  expect(() => createStructuredOutputValidator({ schema: { type: "null" }, maxBytes: 1_048_577 })).toThrow();
});
