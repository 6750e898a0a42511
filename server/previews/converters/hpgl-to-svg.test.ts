import { expect, test } from "vitest";
import { hpglToSvg } from "./hpgl-to-svg.ts";

/** Which pens draw which lines. */
function strokesOf(plot: string) {
  const svg = hpglToSvg(Buffer.from(plot, "latin1")) ?? "";
  return [...svg.matchAll(/<g stroke="(.*?)">\n((?:<polyline.*\n)+)/g)].map(([, color, lines]) => [
    color,
    ...[...lines!.matchAll(/points="(.*?)"/g)].map(([, points]) => points),
  ]);
}

test("a plot is turned over and has a margin", () => {
  expect(hpglToSvg(Buffer.from("IN;SP1;PU0,0;PD100,0,100,100;"))).toBe(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="-5 -105 110 110">
<g transform="scale(1,-1)" fill="none" stroke-width="0.2">
<g stroke="#1a1a1a">
<polyline points="0,0 100,0 100,100"/>
</g>
</g>
</svg>`,
  );
});

const PLOTS: [what: string, plot: string, strokes: string[][]][] = [
  ["blanks part numbers like commas", "pu 0 0; pd30.0 342.75\n5,5 7", [["#1a1a1a", "0,0 30,342.75 5,5"]]],
  ["the first stroke begins at the origin", "PD10,10;", [["#1a1a1a", "0,0 10,10"]]],
  ["lifting and changing the pen in place goes on", "PU0,0;PD10,0;PU;SP2;PD10,10;", [["#1a1a1a", "0,0 10,0 10,10"]]],
  ["an absolute move never draws", "PD;PA5,5,6,6;PD7,7;", [["#1a1a1a", "6,6 7,7"]]],
  ["what isn't parted is one instruction", "PU0,0PD10,10;", []],
  ["only moves are no drawing", "PU1,1;PU2,2;PA3,3;", []],
  [
    "pens keep their colours and share eight",
    "SP9;PU1,1;PD2,2;SP0;PU3,3;PD4,4;SP;PU5,5;PD6,6;SP1;PU;PU7,7;PD8,8;",
    [
      ["#1a1a1a", "1,1 2,2"],
      ["#e64980", "3,3 4,4", "5,5 6,6"],
      ["#1a1a1a", "7,7 8,8"],
    ],
  ],
];
for (const [what, plot, strokes] of PLOTS) {
  test(what, () => expect(strokesOf(plot)).toEqual(strokes));
}
