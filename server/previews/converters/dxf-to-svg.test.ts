/*
 * Writes small DXF files in memory, passes them to dxfToSvg and compares the SVG text that comes
 * back. Whole drawings, single entities and layers go through `draw`, which sets entities out as
 * pairs of code and value. The last test passes raw text instead, to reach files that have no
 * entities section. In the table of single entities, null expects no drawing at all, since the
 * entity is the only one in its file.
 */
import { expect, test } from "vitest";
import { dxfToSvg } from "./dxf-to-svg.ts";

type Values = readonly (readonly [code: number, value: string | number])[];

/** A drawing of entities that are written as their type and their values. */
function draw(...entities: [type: string, ...values: Values][]): string | null {
  const lines = entities.flatMap(([type, ...values]) => [[0, type], ...values]);
  const section = [[0, "SECTION"], [2, "ENTITIES"], ...lines, [0, "ENDSEC"], [0, "LINE"], [10, 99], [0, "EOF"]];
  // The blanks before a code and the CRLF endings make the reader trim both lines of a pair.
  return dxfToSvg(Buffer.from(section.map(([code, value]) => `  ${code}\r\n${value}\r\n`).join("")));
}

const LINE: Values = [
  [10, 0],
  [20, 0],
  [11, "10.000"],
  [21, 0],
];

test("a drawing is turned over, has a margin, and shows even a flat line", () => {
  expect(draw(["LINE", [8, "0"], ...LINE])).toBe(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="-0.5 -0.5 11 2">
<g transform="scale(1,-1)" fill="none">
<g stroke="#000" stroke-width="0.02">
<line x1="0" y1="0" x2="10" y2="0"/>
</g>
</g>
</svg>`,
  );
});

const round: Values = [
  [10, 1],
  [20, 2],
  [40, 3],
];
const corners: Values = [
  [10, 0],
  [20, 1],
  [10, 2],
  [20, 3],
];
const arc = (start: number, end: number): [string, ...Values] => ["ARC", ...round, [50, start], [51, end]];

/**
 * Flags 129 and 128 differ only in the lowest bit, which decides between polygon and polyline. The
 * arc from 350 to 10 spans 10 - 350 + 360 = 20 degrees, so its large-arc flag is 0. The type
 * `constructor` would be found on a plain object, but not in a Map.
 */
const ENTITIES: [name: string, entity: [string, ...Values], svg: string | RegExp | null][] = [
  ["a circle", ["CIRCLE", ...round], `<circle cx="1" cy="2" r="3"/>`],
  ["a long arc", arc(0, 270), /<path d="M 4 2 A 3 3 0 1 1 0\.99\d* -1"\/>/],
  ["an arc across the start", arc(350, 10), /A 3 3 0 0 1 /],
  ["a closed outline", ["LWPOLYLINE", ...corners, [70, 129]], `<polygon points="0,1 2,3"/>`],
  ["an open outline", ["LWPOLYLINE", ...corners, [70, 128]], `<polyline points="0,1 2,3"/>`],
  ["an outline that lacks a value", ["LWPOLYLINE", ...corners, [10, 4]], null],
  ["a number that is none", ["CIRCLE", ...round.slice(0, 2), [40, "wide"]], null],
  [
    "a turned text",
    ["TEXT", ...round, [1, "A<B\u0001 ä"], [50, 30]],
    /"translate\(1,2\) scale\(1,-1\) rotate\(-30\)"><text [^>]*font-size="3"[^>]*>A&lt;B ä<\/text>/,
  ],
  ["an unknown kind", ["constructor", ...round], null],
];
for (const [name, entity, svg] of ENTITIES) {
  test(`${name} is ${svg === null ? "left out" : "drawn"}`, () => {
    if (svg === null) expect(draw(entity)).toBeNull();
    else expect(draw(entity)).toMatch(svg);
  });
}

test("the layers of clothes patterns are told apart, also by their names", () => {
  const onLayer = (name: string): [string, ...Values] => ["LINE", [8, name], ...LINE];
  const drawing = draw(...["4", "01", " notch ", "81", "Sew", "15"].map(onLayer))!;
  const groups = [...drawing.matchAll(/<g stroke="(.*?)" stroke-width="(.*?)".*\n((?:<line.*\n)+)/g)];
  // Layers 4, notch and 81 share one style and therefore one group, while 01 isn't taken for 1 and
  // gets the default. Groups stand in the order of their first use. Widths are the usual 0.02
  // times a factor, such as 0.02 × 1.1 = 0.022.
  expect(groups.map(([, stroke, width, lines]) => [stroke, Number(width), lines!.trim().split("\n").length])).toEqual([
    ["#e5484d", expect.closeTo(0.022), 3],
    ["#000", 0.02, 1],
    ["#1971c2", expect.closeTo(0.018), 1],
    ["#1a1a1a", expect.closeTo(0.018), 1],
  ]);
  expect(drawing).toContain(`stroke-dasharray="2 2"`);
});

test("a file without such a section has no drawing", () => {
  for (const text of ["", "AutoCAD Binary DXF\r\n\u001a\0", "0\nSECTION\n2\nBLOCKS\n0\nLINE\n0\nENDSEC\n"]) {
    expect(dxfToSvg(Buffer.from(text))).toBeNull();
  }
});
