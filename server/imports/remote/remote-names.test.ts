/*
 * Checks under which names files from outside are stored, using test folders. The table tries
 * single names with nothing taken; the last test makes names collide.
 */
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { availableRemoteFilename } from "./remote-names.ts";

const long = "x".repeat(200);
/**
 * In "name. " the blank becomes an underscore, so the dot is no longer at the end and stays.
 */
const names: [wanted: string, stored: string][] = [
  ["my model (v2).stl", "my_model__v2_.stl"],
  ["a/b\\c.png", "c.png"],
  ["..", "file_1.bin"],
  ["", "file_1.bin"],
  ["name. ", "name._"],
  ["Con.stl", "_Con.stl"],
  [`${long}.stl`, `${long.slice(0, 156)}.stl`],
];
for (const [wanted, stored] of names) {
  test(`a file that is called "${wanted.slice(0, 20)}" elsewhere is stored as ${stored.slice(0, 20)}`, () => {
    expect(availableRemoteFilename(createTestFolder(), wanted, new Set(), "file_1.bin")).toBe(stored);
  });
}

test("no file takes the name of another, listed or only lying there, however long it is", () => {
  const folder = createTestFolder();
  putFile(`${folder}/part.stl`);
  const taken = new Set(["part-2.stl"]);
  // The calls share one set, so their order matters: the second long name meets the first and
  // gives up two more characters for "-2", staying at 160.
  const name = (wanted: string) => availableRemoteFilename(folder, wanted, taken, "file.bin");
  expect([name("part.stl"), name("PART-3.STL"), name(`${long}.stl`), name(`${long}.stl`)]).toEqual([
    "part-3.stl",
    "PART-3-2.STL",
    `${long.slice(0, 156)}.stl`,
    `${long.slice(0, 154)}-2.stl`,
  ]);
});
