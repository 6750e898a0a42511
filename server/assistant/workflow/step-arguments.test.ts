import { expect, test } from "vitest";
import { resolveArguments } from "./step-arguments.ts";

const lamp = { id: "a", tags: ["wood", "light"], notes: null, models: [{ id: "b" }] };
const sources = {
  context: { modelIds: ["c", "d"] },
  outputOf: (stepId: string) => (stepId === "step_0" ? lamp : undefined),
};

const values: [given: unknown, meant: unknown][] = [
  [
    ["$step_0.tags", "gift"],
    ["wood", "light", "gift"],
  ],
  [
    ["$input.modelIds", "$step_0.notes", ["e"]],
    ["c", "d", ["e"]],
  ],
  ["$step_0.tags", ["wood", "light"]],
  ["$step_0.models.0.id", "b"],
  ["$step_0.notes", null],
  ["$5 per piece", "$5 per piece"],
  ["$20", "$20"],
  ["$step_0 is a step", "$step_0 is a step"],
];
for (const [given, meant] of values) {
  test(`${JSON.stringify(given)} stands for ${JSON.stringify(meant)}`, () => {
    expect(resolveArguments({ value: given }, sources)).toEqual({ value: meant });
  });
}

for (const given of ["$step_0.colour", ["$step_0.colour"], "$step_0.tags.first.id", "$step_9", "$input.colour"]) {
  test(`${JSON.stringify(given)} leads nowhere, and nothing is written in its place`, () => {
    expect(() => resolveArguments({ value: given }, sources)).toThrow("Nothing was found for");
  });
}
