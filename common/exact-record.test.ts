/*
 * Builds one checker from a small table, then holds it against one value it accepts and a list of
 * values it refuses. Each refused value becomes a test of its own, which looks only at the reason
 * of the thrown error. Many rows spread the same smallest valid record and spoil one thing in it.
 */
import { expect, test } from "vitest";
import { exactRecord, listOf, nameIsOneOf, oneOf, text, wholeNumber } from "./exact-record.ts";

/**
 * The last argument lets no extra member in; it only turns the reason for refusing one from
 * "invalid" into "forbidden".
 */
const product = exactRecord(
  { id: text({ minLength: 1, maxLength: 4, pattern: /^[a-z]+$/ }), images: listOf(text(), 2) },
  { rating: wholeNumber(0, 5), state: oneOf("new", "used") },
  nameIsOneOf("apikey"),
);
const whole = { id: "a", images: ["x"] };

test("the answer is a frozen copy with the members in the table's order", () => {
  const images = ["x"];
  const given = { state: "new", rating: undefined, images, id: "a" };
  const checked = product(given);
  images.push("y");
  // The strict comparison would also notice a `rating` key that holds undefined. "y" was pushed
  // too late to reach the copied list.
  expect(checked).toStrictEqual({ id: "a", images: ["x"], state: "new" });
  expect(Object.keys(checked)).toEqual(["id", "images", "state"]);
  expect([checked, checked.images].every(Object.isFrozen)).toBe(true);
});

const withGap = ["x", "y"];
// Deleting keeps the length at 2 but leaves only the keys "1" and "length", where a list of two
// without gaps has three.
delete withGap[0];
const REFUSED: [what: string, value: unknown, reason?: string][] = [
  ["no record", null],
  ["a list", []],
  ["an instance of a class", Object.assign(new Date(), whole)],
  ["a missing member", { id: "a" }],
  ["an inherited member", Object.assign(Object.create({ id: "a" }), { images: [] })],
  ["a member too many", { ...whole, note: "" }],
  ["a member that nobody may send, whatever else is wrong", { note: "", API_key: "" }, "forbidden"],
  ["a member from a text that would replace the prototype", JSON.parse('{ "id": "a", "images": [], "__proto__": {} }')],
  ["a computed member", Object.defineProperty({ images: [] }, "id", { enumerable: true, get: () => "a" })],
  ["a hidden member", Object.defineProperty({ ...whole }, "rating", { value: 1 })],
  ["a member without a name", { ...whole, [Symbol()]: 1 }],
  ["a text that is too long", { ...whole, id: "abcde" }],
  ["a text of another form", { ...whole, id: "a1" }],
  ["a list that is too long", { ...whole, images: ["x", "y", "z"] }],
  ["a list with a gap", { ...whole, images: withGap }],
  ["a list with a member of its own", { ...whole, images: Object.assign(["x"], { y: 1 }) }],
  ["a number as text", { ...whole, rating: "5" }],
  ["a number out of range", { ...whole, rating: 6 }],
  ["an unknown value", { ...whole, state: "lost" }],
];
for (const [what, value, reason = "invalid"] of REFUSED) {
  test(`${what} is refused`, () => {
    expect(() => product(value)).toThrow(expect.objectContaining({ reason }));
  });
}
