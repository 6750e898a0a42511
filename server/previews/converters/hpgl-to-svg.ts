import { boxAround, emptyBox, extendBox, svgDrawing, usualStrokeWidth } from "./svg-drawing.ts";

type Point = readonly [x: number, y: number];

/** What one pen draws without being lifted. */
interface Subpath {
  pen: number;
  points: Point[];
}

/** They only tell the pens apart. */
const PEN_COLORS = ["#1a1a1a", "#1971c2", "#e5484d", "#2f9e44", "#f08c00", "#ae3ec9", "#0c8599", "#e64980"] as const;

/** The strokes in a plotter file, each pen in a colour of its own. Null when nothing is drawn. */
export function hpglToSvg(bytes: Buffer): string | null {
  const whole = emptyBox();
  const elements = new Map<number, string[]>();
  for (const { pen, points } of readSubpaths(bytes.toString("latin1"))) {
    extendBox(whole, boxAround(points));
    const polyline = `<polyline points="${points.map(String).join(" ")}"/>`;
    const ofPen = elements.get(pen);
    if (ofPen) ofPen.push(polyline);
    else elements.set(pen, [polyline]);
  }
  if (elements.size === 0) return null;
  const groups = [...elements].map(([pen, polylines]) => ({
    attributes: `stroke="${colorForPen(pen)}"`,
    elements: polylines,
  }));
  return svgDrawing(whole, ` stroke-width="${usualStrokeWidth(whole)}"`, groups);
}

/** Follows the pens through the file. Moves after which nothing is drawn are left out. */
function* readSubpaths(text: string): Generator<Subpath> {
  let pen = 1;
  let position: Point = [0, 0];
  let subpath: Subpath | undefined;
  for (const statement of tokenizeStatements(text)) {
    const instruction = statement.slice(0, 2).toUpperCase();
    const numbers = parseArgs(statement.slice(2));
    if (instruction === "SP") pen = numbers[0] ?? pen;
    if (instruction === "PU" || instruction === "PA") {
      const target = pairUp(numbers).at(-1);
      if (!target) continue; // a pen lifted where it is goes on from there
      if (subpath && subpath.points.length > 1) yield subpath;
      position = target;
      subpath = { pen, points: [position] };
    }
    if (instruction === "PD") {
      subpath ??= { pen, points: [position] };
      for (const point of pairUp(numbers)) subpath.points.push(point);
      position = subpath.points.at(-1)!;
    }
  }
  if (subpath && subpath.points.length > 1) yield subpath;
}

function* tokenizeStatements(text: string): Generator<string> {
  for (let start = 0; start < text.length; ) {
    const end = text.indexOf(";", start);
    const statement = text.slice(start, end < 0 ? undefined : end).trim();
    if (statement) yield statement;
    if (end < 0) return;
    start = end + 1;
  }
}

/** Numbers stand between commas, blanks or both; what isn't one is passed over. */
function parseArgs(tail: string): number[] {
  return tail
    .split(/[\s,]+/)
    .filter((piece) => piece !== "")
    .map(Number)
    .filter(Number.isFinite);
}

function pairUp(numbers: readonly number[]): Point[] {
  const points: Point[] = [];
  for (let at = 0; at + 1 < numbers.length; at += 2) points.push([numbers[at]!, numbers[at + 1]!]);
  return points;
}

/** The ninth pen has the first one's colour again. */
function colorForPen(pen: number): string {
  const count = PEN_COLORS.length;
  return PEN_COLORS[(((Math.trunc(pen) - 1) % count) + count) % count]!;
}
