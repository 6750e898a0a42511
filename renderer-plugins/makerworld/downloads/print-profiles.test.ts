/*
 * Pins down how print profiles are named as files and recognised by their ids.
 */
import { expect, test } from "vitest";
import { profileFilename, profileIdentity } from "./print-profiles.ts";

test("the file of a print profile gets a short name with an extension that is known", () => {
  expect(profileFilename("Cube.STL", "x")).toBe("Cube.STL");
  expect(profileFilename("dir/sub\\Plate 1", "x")).toBe("Plate 1.3mf");
  expect(profileFilename(null, "profile_42")).toBe("profile_42.3mf");
  // The limit of 160 includes the extension: `.gcode` takes 6, which leaves 154 letters.
  expect(profileFilename(`${"a".repeat(200)}.gcode`, "x")).toBe(`${"a".repeat(154)}.gcode`);
});

test("a print profile is known again by its own id, else by that of its settings", () => {
  expect(profileIdentity({ id: "abc", profileId: 5 })).toBe("mw:instance:abc");
  // Zero counts as no id, so the next field decides.
  expect(profileIdentity({ id: 0, profileId: 5 })).toBe("mw:profile:5");
  expect(profileIdentity({ profile_id: "7" })).toBe("mw:profile:7");
  for (const id of ["a b", "a".repeat(97), null]) expect(profileIdentity({ id })).toBeNull();
});
