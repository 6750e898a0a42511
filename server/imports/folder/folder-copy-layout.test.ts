import { join } from "node:path";
import { expect, test } from "vitest";
import { planManagedRelativePath, sanitizeManagedSegment } from "./folder-copy-layout.ts";

const names: [name: string, portable: string][] = [
  ["a<b>:c.stl", "a_b__c.stl"],
  ["name. . ", "name"],
  [" . ", "File"],
  ["CON", "_CON"],
  ["com1.txt", "_com1.txt"],
  ["console.txt", "console.txt"],
  ["COM0", "COM0"],
  ["e\u0301.stl", "\u00e9.stl"],
  [`${"a".repeat(126)}.stl`, `${"a".repeat(116)}.stl`],
  [`${"a".repeat(100)}.${"b".repeat(39)}`, `${"a".repeat(96)}.${"b".repeat(23)}`],
  [`${"a".repeat(119)} and more`, "a".repeat(119)],
  [`${"a".repeat(115)}🐉🐉🐉.stl`, `${"a".repeat(115)}.stl`],
  [`${"模".repeat(100)}.stl`, `${"模".repeat(78)}.stl`],
];
for (const [name, portable] of names) {
  test(`${JSON.stringify(name)} is copied as ${JSON.stringify(portable)}`, () => {
    expect(sanitizeManagedSegment(name)).toBe(portable);
  });
}

test("two sources never share a managed path, and one source always has the same", () => {
  const reservations = new Map<string, string>();
  const place = (path: string) => planManagedRelativePath("/in", `/in/${path}`, reservations);
  expect(place("Part.stl")).toEqual({
    relativePath: "Part.stl",
    sourceRelativePath: "Part.stl",
    renamedForCollision: false,
  });
  expect(place("part.STL")).toMatchObject({ relativePath: "part (2).STL", renamedForCollision: true });
  expect(place("PART.stl").relativePath).toBe("PART (3).stl");
  expect(place("part.STL").relativePath).toBe("part (2).STL");
  expect(["Κύβος.stl", "ΚΎΒΟΣ.stl"].map((name) => place(name).relativePath)).toEqual(["Κύβος.stl", "ΚΎΒΟΣ (2).stl"]);
  expect(place("a?b/x.stl").relativePath).toBe(join("a_b", "x.stl"));
  expect(place("a*b/x.stl")).toMatchObject({
    relativePath: join("a_b", "x (2).stl"),
    sourceRelativePath: join("a*b", "x.stl"),
  });
  expect(["Parts/In/a.stl", "parts/b.stl", "PARTS/in/a.stl"].map((path) => place(path).relativePath)).toEqual([
    join("Parts", "In", "a.stl"),
    join("Parts", "b.stl"),
    join("Parts", "In", "a (2).stl"),
  ]);
  const long = `${"模".repeat(83)}.stl`;
  place(long);
  expect(Buffer.byteLength(place(long.replace(".stl", ".STL")).relativePath)).toBeLessThan(256);
});

for (const outside of ["/in", "/other/a.stl", "/inside/a.stl"]) {
  test(`${outside} has no place below the project /in`, () => {
    expect(() => planManagedRelativePath("/in", outside)).toThrow(
      expect.objectContaining({ code: "IMPORT_SOURCE_OUTSIDE_PROJECT" }),
    );
  });
}
