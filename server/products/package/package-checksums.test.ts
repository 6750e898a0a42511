import { expect, test } from "vitest";
import { processorSeconds } from "../../../testing/processor-time.ts";
import { parseChecksumsSha256 } from "./package-checksums.ts";

test("a list of empty lines is read as fast as it is long", async () => {
  const sha256 = "a".repeat(64);
  const list = `${"\n".repeat(40_000)}no digest\n \t${sha256} *photo.png\r\n${sha256}  lamp.stl`;
  const work = await processorSeconds(() => {
    expect(parseChecksumsSha256(list).files).toEqual({ "*photo.png": sha256, "lamp.stl": sha256 });
  });
  expect(work).toBeLessThan(1);
});
