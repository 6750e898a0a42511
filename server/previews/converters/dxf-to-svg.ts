/*
 * Turns the entities of a DXF file into SVG elements, grouped by the stroke style that their layer
 * calls for. Each entity goes through the drawer for its type, which gives back an element and the
 * box it takes up, or null to leave it out. The boxes add up to one for the whole drawing, and
 * only that tells how wide strokes are, so the groups get their attributes after the last entity.
 * Coordinates stay as the file has them, with y pointing up; the wrapper around the groups turns
 * the drawing over.
 */
import { escapeXml } from "../../formats/xml-scan.ts";
import { type DxfEntity, readDxfEntities } from "./dxf-entities.ts";
import { type Box, boxAround, emptyBox, extendBox, svgDrawing, usualStrokeWidth } from "./svg-drawing.ts";

/** The drawing in a DXF file, without the kinds of entities that aren't known here. Null when none is left. */
export function dxfToSvg(bytes: Buffer): string | null {
  const whole = emptyBox();
  const groups = new Map<Style, string[]>();
  for (const entity of readDxfEntities(bytes)) {
    const fragment = entityToSvg(entity);
    if (!fragment) continue;
    extendBox(whole, fragment.box);
    // The style object itself is the key of the map, so layers share a group only if their lookup
    // gives the very same object. Elements keep the file's order within a group, but not across
    // groups.
    const style = aamaStyleForLayer(entity.text(8)) ?? DEFAULT_STYLE;
    const elements = groups.get(style);
    if (elements) elements.push(fragment.svg);
    else groups.set(style, [fragment.svg]);
  }
  if (groups.size === 0) return null;
  // Must come after the loop, when the box has grown around every drawn entity.
  const strokeWidth = usualStrokeWidth(whole);
  const drawn = [...groups].map(([style, elements]) => ({
    attributes: strokeAttributes(style, strokeWidth),
    elements,
  }));
  return svgDrawing(whole, "", drawn);
}

/**
 * `widthFactor` multiplies the drawing's usual stroke width; `dash` goes into the SVG as it is.
 */
interface Style {
  stroke: string;
  widthFactor: number;
  dash?: string;
}

const DEFAULT_STYLE: Style = { stroke: "#000", widthFactor: 1 };
/**
 * One object for several layer numbers, which puts all notches into one group.
 */
const NOTCH: Style = { stroke: "#e5484d", widthFactor: 1.1 };

/** Patterns for clothes number their layers by what is on them (ASTM D6673). */
const AAMA_LAYER_ROLES: ReadonlyMap<string, Style> = new Map([
  ["1", { stroke: "#1a1a1a", widthFactor: 1.6 }], // the outline of a piece
  ["4", NOTCH],
  ["7", { stroke: "#2f9e44", widthFactor: 1.1 }], // grainline
  ["8", { stroke: "#868e96", widthFactor: 0.9, dash: "4 3" }], // for reference, or only partly cut
  ["11", { stroke: "#f08c00", widthFactor: 1.3 }], // cut through, inside of the piece
  ["13", { stroke: "#d6336c", widthFactor: 0.9 }], // drill hole
  ["14", { stroke: "#1971c2", widthFactor: 0.9, dash: "2 2" }], // sew line
  ["15", { stroke: "#1a1a1a", widthFactor: 0.9 }], // remarks
  ["80", NOTCH],
  ["81", NOTCH],
  ["82", NOTCH],
  ["83", NOTCH],
]);

/** Some drawings name their layers instead of numbering them. */
const AAMA_NAME_ALIASES: ReadonlyMap<string, string> = new Map([
  ["CUT", "1"],
  ["OUTLINE", "1"],
  ["PIECE", "1"],
  ["BOUNDARY", "1"],
  ["NOTCH", "4"],
  ["GRAINLINE", "7"],
  ["GRAIN", "7"],
  ["INTERNAL", "8"],
  ["INTCUT2", "8"],
  ["DRAW", "8"],
  ["INTCUT", "11"],
  ["DRILL", "13"],
  ["SEW", "14"],
  ["TEXT", "15"],
  ["ANNOTATION", "15"],
]);

function aamaStyleForLayer(layerName = ""): Style | undefined {
  const name = layerName.trim();
  // A number must match exactly; a name is looked up in any case, so "Sew" becomes "SEW", then
  // "14". What neither map knows gives undefined, and the caller takes the default style.
  return AAMA_LAYER_ROLES.get(name) ?? AAMA_LAYER_ROLES.get(AAMA_NAME_ALIASES.get(name.toUpperCase()) ?? "");
}

function strokeAttributes({ stroke, widthFactor, dash }: Style, usualWidth: number): string {
  const dashes = dash ? ` stroke-dasharray="${dash}"` : "";
  return `stroke="${stroke}" stroke-width="${usualWidth * widthFactor}"${dashes}`;
}

/**
 * The box uses the file's coordinates, like the element.
 */
interface Fragment {
  svg: string;
  box: Box;
}

/** Null for an entity that isn't drawn or lacks a value. */
function entityToSvg(entity: DxfEntity): Fragment | null {
  // Types are looked up in a Map, so a file can't reach inherited properties with a type such as
  // "constructor".
  return DRAWERS.get(entity.type)?.(entity) ?? null;
}

const DRAWERS: ReadonlyMap<string, (entity: DxfEntity) => Fragment | null> = new Map([
  ["LINE", drawLine],
  ["CIRCLE", drawCircle],
  ["ARC", drawArc],
  ["LWPOLYLINE", drawPolyline],
  ["TEXT", drawText],
]);

function drawLine(entity: DxfEntity): Fragment | null {
  // The getters don't use `this` and take only the code, so they can be handed to `map` as they
  // are. Zero is a valid coordinate, hence the checks for undefined below.
  const [x1, y1, x2, y2] = [10, 20, 11, 21].map(entity.number);
  if (x1 === undefined || y1 === undefined || x2 === undefined || y2 === undefined) return null;
  return {
    svg: `<line x1="${x1}" y1="${y1}" x2="${x2}" y2="${y2}"/>`,
    box: boxAround([
      [x1, y1],
      [x2, y2],
    ]),
  };
}

function drawCircle(entity: DxfEntity): Fragment | null {
  const [x, y, radius] = [10, 20, 40].map(entity.number);
  if (x === undefined || y === undefined || radius === undefined) return null;
  return { svg: `<circle cx="${x}" cy="${y}" r="${radius}"/>`, box: boxWithin(x, y, radius, radius) };
}

/**
 * The box is that of the full circle, so it holds the arc whatever its angles are.
 */
function drawArc(entity: DxfEntity): Fragment | null {
  const [x, y, radius, start, end] = [10, 20, 40, 50, 51].map(entity.number);
  if (x === undefined || y === undefined || radius === undefined || start === undefined || end === undefined)
    return null;
  const pointAt = (degrees: number) => {
    const radians = (degrees * Math.PI) / 180;
    return `${x + radius * Math.cos(radians)} ${y + radius * Math.sin(radians)}`;
  };
  // An arc runs counterclockwise from start to end and may pass 0 degrees: 350 to 10 gives 10 -
  // 350 + 360 = 20.
  const sweep = end < start ? end - start + 360 : end - start;
  // Two arcs of this radius join the end points; the flag picks the longer one, as for 0 to 270.
  // The sweep flag after it stays 1, the direction of growing angles.
  const isLarge = sweep > 180 ? 1 : 0;
  return {
    svg: `<path d="M ${pointAt(start)} A ${radius} ${radius} 0 ${isLarge} 1 ${pointAt(end)}"/>`,
    box: boxWithin(x, y, radius, radius),
  };
}

function drawPolyline(entity: DxfEntity): Fragment | null {
  const [xs, ys] = [10, 20].map(entity.numbers) as [number[], number[]];
  // Corners are paired by position, so if the counts differ nobody can tell which value is
  // missing, and the whole outline is dropped.
  if (xs.length === 0 || xs.length !== ys.length || [...xs, ...ys].some(Number.isNaN)) return null;
  const points = xs.map((x, at) => [x, ys[at]!] as const);
  // Only the lowest bit means closed: 129 & 1 is 1, 128 & 1 is 0. Without the code the outline is
  // open.
  const isClosed = Number.parseInt(entity.text(70) ?? "0", 10) & 1;
  const element = isClosed ? "polygon" : "polyline";
  return { svg: `<${element} points="${points.map(String).join(" ")}"/>`, box: boxAround(points) };
}

/** Its own group turns the text back, which would be mirrored with the drawing. */
function drawText(entity: DxfEntity): Fragment | null {
  const [x, y, height, rotation = 0] = [10, 20, 40, 50].map(entity.number);
  const text = entity.text(1);
  if (x === undefined || y === undefined || height === undefined || !text) return null;
  // No font is measured here: a character counts as 0.6 of the height. Five characters of height 3
  // reserve 5 × 3 × 0.6 = 9 to either side of x, and 3 above and below y.
  return {
    svg: `<g transform="translate(${x},${y}) scale(1,-1) rotate(${-rotation})"><text x="0" y="0" font-size="${height}" stroke="none" fill="currentColor">${escapeXml(text)}</text></g>`,
    box: boxWithin(x, y, text.length * height * 0.6, height),
  };
}

/**
 * Takes the centre and half the size: a circle at 1,2 with radius 3 gives the corners -2,-1 and
 * 4,5.
 */
function boxWithin(x: number, y: number, toSide: number, upwards: number): Box {
  return boxAround([
    [x - toSide, y - upwards],
    [x + toSide, y + upwards],
  ]);
}
