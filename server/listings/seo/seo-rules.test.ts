/*
 * Checks the marketplace rules from outside, through their list, lookup and validation. Two kinds
 * of outcome are kept apart: a listing that can be read but breaks rules gives findings, while a
 * value that is no listing, or an id that is no profile, throws with a code. The table of listings
 * covers the first kind, and the tests around it the second.
 */
import { expect, test } from "vitest";
import { createSeoRules } from "./seo-rules.ts";

const rules = createSeoRules();
/**
 * Shortens each finding to its code and field, so the table below also fixes the order in which
 * findings come.
 */
const findingsOf = (profileId: string, listing: object) =>
  rules.validate(profileId, listing).findings.map(({ code, field }) => `${code} ${field}`);

test("profiles are found by their ids, and nobody can change them", () => {
  expect(rules.list().map(({ id }) => id)).toEqual(["generic", "ebay-us"]);
  expect(rules.get(" generic ").title).toEqual({ minLength: 1, maxLength: 200 });
  // Assigning to a frozen object throws here, so a caller can't loosen a limit for everybody else.
  expect(() => Object.assign(rules.get("generic").title, { maxLength: 1 })).toThrow(TypeError);
  for (const id of ["Generic", "ebay_us", "ebay--us", "", 7]) {
    expect(() => rules.get(id)).toThrow(expect.objectContaining({ code: "seo_rules_input_invalid" }));
  }
  // Null is no listing either, yet the unknown profile is what gets reported: the id is judged
  // first.
  expect(() => rules.validate("amazon", null)).toThrow(expect.objectContaining({ code: "seo_rules_profile_unknown" }));
});

/**
 * An empty title is a finding, not a refusal. The 200 emoji have a length of 400 in UTF-16 units
 * and still pass a limit of 200, so characters are counted instead. Thirteen keywords that are
 * each too long give one finding for their length, not thirteen. Forbidden texts are found in any
 * letter case, and also where one keyword ends and the next begins.
 */
const listings: [what: string, profileId: string, listing: object, findings: string[]][] = [
  ["only a title", "ebay-us", { title: "a", description: null }, []],
  [
    "no title and a forbidden word",
    "generic",
    { title: "", description: "COUNTERFEIT-proof" },
    ["title_required title", "prohibited_content description"],
  ],
  ["characters that need two units each", "generic", { title: "😀".repeat(200) }, []],
  [
    "all too long",
    "ebay-us",
    { title: "a".repeat(81), description: "a".repeat(4001), keywords: Array(13).fill("a".repeat(51)) },
    [
      "title_too_long title",
      "description_too_long description",
      "too_many_keywords keywords",
      "keyword_too_long keywords",
    ],
  ],
  [
    "a forbidden text across two keywords",
    "generic",
    { title: "a", keywords: ["illegal", "goods"] },
    ["prohibited_content keywords"],
  ],
  ["a word that only one marketplace forbids", "generic", { title: "a", description: "Contact Information" }, []],
];
for (const [what, profileId, listing, findings] of listings) {
  test(`a listing with ${what} has ${findings.length} faults for ${profileId}`, () => {
    expect(findingsOf(profileId, listing)).toEqual(findings);
    expect(rules.validate(profileId, listing).valid).toBe(findings.length === 0);
  });
}

test("what is no listing is refused as a whole", () => {
  // A null title is refused, though a null description is accepted above. The last list has a hole
  // instead of a keyword; array methods such as every pass over holes, so a check built on them
  // would miss it.
  const others = [
    null,
    [],
    {},
    { title: null },
    { title: "a", price: 1 },
    { title: "a", keywords: [1] },
    { title: "a", keywords: Array(1) },
  ];
  for (const listing of others) {
    expect(() => rules.validate("generic", listing)).toThrow(
      expect.objectContaining({ code: "seo_rules_input_invalid" }),
    );
  }
});
