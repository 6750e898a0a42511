import { expect, test } from "vitest";
import { hideRecords } from "./fbx-records.ts";

const files = [
  {
    of: "a binary file",
    content: "\x0eAnimationCurve\x12AnimationCurveNode",
    hidden: "\x0e_nimationCurve\x12AnimationCurveNode",
  },
  { of: "a text", content: "AnimationCurveAnimationCurve: 7,", hidden: "AnimationCurve_nimationCurve: 7," },
  { of: "a binary file whose object has that name", content: "S\x0e\0\0\0AnimationCurve\0\x01Model" },
  { of: "a text whose object has that name", content: '"Model::AnimationCurve", "Mesh"' },
];
for (const { of, content, hidden = content } of files) {
  test(`curves are hidden, and nothing else, in ${of}`, () => {
    const bytes = new TextEncoder().encode(content);
    hideRecords(bytes.buffer, "AnimationCurve");
    expect(new TextDecoder().decode(bytes)).toBe(hidden);
  });
}
