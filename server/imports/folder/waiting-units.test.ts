import { expect, test } from "vitest";
import { sourceChanged } from "../../files/file-copy.ts";
import { stillWritten } from "../../files/files-at-rest.ts";
import type { PreparedUnit } from "./folder-unit-import.ts";
import { copyFailed } from "./unit-copy.ts";
import { createWaitingUnits } from "./waiting-units.ts";

test("a project whose copies somebody spoils isn't copied for ever", () => {
  const { keep } = createWaitingUnits();
  const unit = { name: "Kit" };
  const causes = [stillWritten, sourceChanged, stillWritten, sourceChanged, stillWritten, sourceChanged];
  const isKept = causes.map((cause) => keep({ unit, failure: copyFailed("log.csv", cause()) } as PreparedUnit));
  expect(isKept).toEqual([true, true, true, true, true, false]);
});
