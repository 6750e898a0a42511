import { expect, test } from "vitest";
import { findNumber, readTypedNumber } from "./typed-number.ts";

test("a point or comma before three digits parts thousands where the language does so", () => {
  const read = (sign?: string) =>
    ["1.234", "1,234", "-1.234", "0.125", "1234.567"].map((text) => readTypedNumber(text, sign));
  expect({ english: read(","), german: read("."), french: read() }).toEqual({
    english: ["1.234", "1234", "-1.234", "0.125", "1234.567"],
    german: ["1234", "1.234", "-1234", "0.125", "1234.567"],
    french: ["1.234", "1.234", "-1.234", "0.125", "1234.567"],
  });
});

const sameEverywhere = {
  "44,50": "44.50",
  "1.234,50": "1234.50",
  "1,234.50": "1234.50",
  "1.234.567": "1234567",
  "1,234,567.8": "1234567.8",
  "1.234,567": "1234.567",
  "1e3": "1e3",
  // half typed
  "": "",
  "-": "-",
  ",": ".",
  "12,": "12.",
  "1.234,": "1234.",
  "1,234,": "1234",
  "1,234,5": "12345",
  // no numbers
  "44,,5": null,
  "44,50,": null,
  "1,2,3": null,
  "1.234,5.6": null,
  "1,234,5678": null,
  "5-": null,
};
for (const [text, number] of Object.entries(sameEverywhere)) {
  test(`"${text}" is read as ${number} in every language`, () => {
    expect([",", ".", undefined].map((sign) => readTypedNumber(text, sign))).toEqual([number, number, number]);
  });
}

test("what stands around a number doesn't matter, and two numbers are none", () => {
  const read = (text: string) => readTypedNumber(findNumber(text), ".");
  const texts = [
    "1 234,50 €",
    "EUR 1.234,50",
    "1'234.50 / kg",
    "1\u202f234\u00a0567,8",
    "１２。５",
    "2 x 30",
    "12\t300",
    "−5",
  ];
  expect(texts.map(read)).toEqual(["1234.50", "1234.50", "1234.50", "1234567.8", "12.5", null, null, null]);
});
