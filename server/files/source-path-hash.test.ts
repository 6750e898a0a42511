import { expect, test } from "vitest";
import { sourcePathHash } from "./source-path-hash.ts";

test("downloads of one archive into one folder have one source", () => {
  const hashOf = (name: string) => sourcePathHash(`/Downloads/${name}`);
  for (const name of ["benchy (1).zip", "Benchy 2.zip", "Benchy 2 (3).ZIP"]) {
    expect(hashOf(name), name).toBe(hashOf("Benchy.zip"));
  }
  for (const name of ["Benchy2.zip", "other/Benchy.zip", "Benchy.7z"]) {
    expect(hashOf(name), name).not.toBe(hashOf("Benchy.zip"));
  }
});
