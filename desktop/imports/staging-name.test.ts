import { expect, test } from "vitest";
import { safeImportTicketName } from "./staging-name.ts";

const names: [given: string, safe: string][] = [
  ["sub/na|me?.stl", "na_me_.stl"],
  ["C:\\models\\con.stl", "con.stl"],
  ["   .stl", "asset.stl"],
  ["..", "asset"],
  ["Prints.for the Christmas market", "Prints.for the Christmas market"],
  [`${"a".repeat(200)}.stl`, `${"a".repeat(136)}.stl`],
];
for (const [given, safe] of names) {
  test(`${given.slice(0, 40)} is staged as ${safe.slice(0, 40)}`, () => {
    expect(safeImportTicketName(given)).toBe(safe);
  });
}
