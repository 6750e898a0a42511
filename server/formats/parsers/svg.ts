/*
 * Judges an SVG as text: it refuses markup that could act, checks the nesting and counts layers,
 * paths, texts and images. parseSvg decodes the bytes, searches them for forbidden markup and has
 * readTags find the tags once; walkTags then goes through them in order, using their positions to
 * cut pieces from the same text. The view box and the size are read from the root last. A
 * reference to something outside is only a warning, not a refusal.
 */
import { decodeUtf8 } from "../utf8-text.ts";
import { type ImageVerdict, refused } from "./image-verdict.ts";
import { readAttributes, readTags, type SvgTag } from "./svg-tags.ts";

const MAX_SVG_NODES = 10_000;
const MAX_SVG_ATTRIBUTES = 50_000;
const MAX_SVG_TEXT = 524_288;

/** Markup that could act when the image is shown. It is refused wherever it stands, even in a text. */
const FORBIDDEN = /<!DOCTYPE|<!ENTITY|<script\b|\son[a-z]+\s*=/i;

export function parseSvg(bytes: Buffer): ImageVerdict {
  const text = decodeUtf8(bytes);
  if (text === null) return refused("SVG", "svg_utf8", "svg_utf8_invalid");
  // The pattern has no g flag, so test starts from the beginning on every call; with one it would
  // remember a position from the last drawing.
  if (FORBIDDEN.test(text)) return refused("SVG", "svg_safety", "svg_forbidden_construct");
  // Asking for one more than allowed shows that the limit is passed without reading the rest.
  // Closing tags count towards it too.
  const tags = readTags(text, MAX_SVG_NODES + 1);
  const [root] = tags;
  // A text without any tag has no root and is refused here as well. Comments and the XML
  // declaration aren't tags, so they may come before the root.
  if (root?.name !== "svg" || tags.length > MAX_SVG_NODES) {
    return refused("SVG", "svg_structure", "svg_structure_invalid");
  }

  const content = walkTags(text, tags);
  // Only a refusal has this property; the counts come without it.
  if ("isAccepted" in content) return content;
  const attributes = readAttributes(root);
  // Names arrive in lower case, hence "viewbox". A missing attribute becomes an empty text, which
  // both readers below turn into null.
  const textOf = (wanted: string) => attributes.find(({ name }) => name === wanted)?.value ?? "";
  const viewBox = readViewBox(textOf("viewbox"));
  if (viewBox === "invalid") return refused("SVG", "svg_viewbox", "svg_viewbox_invalid");
  const { counts, refersOutside } = content;
  return {
    isAccepted: true,
    format: "SVG",
    method: "svg_bounded_markup",
    parser: "svg_bounded",
    warnings: refersOutside ? ["external_resource_reference"] : [],
    properties: {
      format: "SVG",
      viewBox,
      width: readLength(textOf("width")),
      height: readLength(textOf("height")),
      ...counts,
    },
  };
}

/** Counts the elements and checks that each one is closed in its turn. */
function walkTags(text: string, tags: readonly SvgTag[]) {
  const counts = { layerCount: 0, pathCount: 0, textCount: 0, imageCount: 0 };
  const open: SvgTag[] = [];
  let attributes = 0;
  // Starts with the full length, and each tag takes its own away: "<svg>ab</svg>" has 13 - 5 - 6 =
  // 2. Comments and white space remain and count as text.
  let textLength = text.length;
  let refersOutside = false;
  for (const tag of tags) {
    textLength -= tag.end - tag.start;
    if (tag.isClosing) {
      // The last opened element must be the one that closes. In "<svg><g></svg>" the pop gives g,
      // not svg; with nothing open it gives undefined, and both are refused.
      const opening = open.pop();
      if (opening?.name !== tag.name) return refused("SVG", "svg_structure", "svg_nesting_invalid");
      // The style sheet lies between the two tags, so it can be read only now that the closing one
      // is known.
      if (tag.name === "style") refersOutside ||= cssHasExternalReference(text.slice(opening.end, tag.start));
      continue;
    }
    const own = readAttributes(tag);
    attributes += own.length;
    // The limit holds for the whole drawing, not for one element.
    if (attributes > MAX_SVG_ATTRIBUTES) return refused("SVG", "svg_bounds", "svg_attribute_limit");
    // Catches a handler right behind a quoted value, as in id=''onload='x', where FORBIDDEN misses
    // the space it needs.
    if (own.some(({ name }) => name.startsWith("on"))) return refused("SVG", "svg_safety", "svg_forbidden_construct");
    refersOutside ||= own.some(attributeRefersOutside);
    if (tag.name === "path") counts.pathCount++;
    if (tag.name === "text") counts.textCount++;
    if (tag.name === "image") counts.imageCount++;
    if (tag.name === "g" && own.some(isLayerMark)) counts.layerCount++;
    // A self-closing element gets no closing tag, so on the stack it would make the next one look
    // out of turn.
    if (!tag.isSelfClosing) open.push(tag);
  }
  if (open.length > 0 || textLength > MAX_SVG_TEXT) return refused("SVG", "svg_bounds", "svg_text_or_nesting_invalid");
  return { counts, refersOutside };
}

type Attribute = { name: string; value: string };

/** Null for a drawing without a view box. */
function readViewBox(text: string) {
  if (text.trim() === "") return null;
  const numbers = text.trim().split(/[\s,]+/);
  const [minX, minY, width, height] = numbers.map(Number) as [number, number, number, number];
  // Three numbers leave the height undefined, and the length check refuses them. Words become NaN,
  // and a box without an area is refused too.
  const isSound = numbers.length === 4 && [minX, minY, width, height].every(Number.isFinite) && width > 0 && height > 0;
  return isSound ? { minX, minY, width, height } : "invalid";
}

function readLength(text: string): { value: number; unit: string } | null {
  // "10mm" gives 10 and "mm", a bare "5" gets px, and "2e3" is 2000. In "1em" no digit follows the
  // e, so it belongs to the unit. Without a match the number is undefined, then NaN, and the
  // result is null.
  const [, number, unit] = /^\s*\+?((?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?)([a-z]+|%)?\s*$/i.exec(text) ?? [];
  const value = Number(number);
  return Number.isFinite(value) && value > 0 ? { value, unit: unit ?? "px" } : null;
}

/** Drawing programs mark their layers by an attribute of their own name space. */
function isLayerMark({ name, value }: Attribute): boolean {
  // The prefix before the colon is free, but "mygroupmode" doesn't match.
  return /(?:^|:)groupmode$/.test(name) && value === "layer";
}

function attributeRefersOutside({ name, value }: Attribute): boolean {
  if (name === "style") return cssHasExternalReference(value);
  return (name === "href" || name === "xlink:href") && !isWithinFile(value);
}

function isWithinFile(reference: string): boolean {
  // "#" points into the same drawing and "data:" carries its content along. Everything else counts
  // as outside, a relative path such as "a.png" included.
  return /^(?:#|data:)/i.test(reference);
}

/**
 * The quoted forms come first; the last alternative takes a url without quotes. For an import
 * written with url(...), the match begins at the url.
 */
const CSS_REFERENCES = /(?:url\(\s*|@import\s*)(?:"([^"]*)"|'([^']*)')|url\(([^)"']*)/gi;

function cssHasExternalReference(css: string): boolean {
  return [...css.matchAll(CSS_REFERENCES)].some(([, double, single, plain]) => {
    // At most one of the three groups is set for a match. An empty url() refers to nothing and is
    // passed over.
    const reference = (double ?? single ?? plain ?? "").trim();
    return reference !== "" && !isWithinFile(reference);
  });
}
