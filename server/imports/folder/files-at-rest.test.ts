import { expect, test } from "vitest";
import { findRestless } from "./files-at-rest.ts";

const times = [
  { when: "a second ago", ageMs: 1000, isRestless: true },
  { when: "three seconds ago", ageMs: 3000, isRestless: false },
  { when: "in an hour, as a disk with another zone's times says", ageMs: -3_600_000, isRestless: false },
];
for (const { when, ageMs, isRestless } of times) {
  test(`a project with a file that was written ${when} ${isRestless ? "has to wait" : "can be copied"}`, () => {
    const [mtimeMs, size] = [Date.now() - ageMs, 1];
    const states = [{ mtimeMs: 0, ctimeMs: Date.now(), size }, null, { mtimeMs, ctimeMs: 0, size }];
    expect(findRestless(["old.stl", "gone.stl", "new.stl"], states)?.path).toBe(isRestless ? "new.stl" : undefined);
  });
}
