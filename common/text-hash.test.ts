import { expect, test } from "vitest";
import { fnv1aHex } from "./text-hash.ts";

test("the hash is the one that names thumbnail files", () => {
  expect(["", "abc"].map(fnv1aHex)).toEqual(["811c9dc5", "1a47e90b"]);
});
