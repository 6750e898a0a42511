import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { holdsOthersFiles } from "./unlisted-files.ts";

test("a file that a Mac's disk lists under its other spelling is still the asset's own", () => {
  const root = createTestFolder();
  const own = new Set([join(root, "kit/Tür.stl".normalize("NFC"))]);
  const holdsOthers = () => holdsOthersFiles({ root, name: "kit" }, own, { source: "local", addedAt: "2026-01-01" });
  putFile(join(root, "kit/Tür.stl".normalize("NFD")));
  expect(holdsOthers()).toBe(false);
  putFile(join(root, "kit/Tür.stl".normalize("NFC")));
  expect(holdsOthers()).toBe(true); // now the other one is somebody else's
});
