/*
 * Tells whether a file is a sound binary or text STL and reports its triangles; binary ones are
 * measured as well. analyzeStl bounds the size, reads the file and tries the binary reading before
 * the text. In that chain null means "not this kind" and lets the next reading try, while a
 * Finding, even a rejecting one, ends it. The patterns for a text facet are built once, when the
 * module loads.
 */
import { readFileSync, statSync } from "node:fs";
import { measureMesh } from "../mesh-measure.ts";
import type { Finding, Properties } from "../recognition.ts";
import { openBinaryStl, STL_HEADER_BYTES } from "../stl-reader.ts";
import { decodeUtf8 } from "../utf8-text.ts";

const MAX_3D_BYTES = 200 * 1024 * 1024;
export const MAX_TRIANGLES = 1_000_000;
/**
 * Compared with the squared length of a triangle's cross product, so that rounding noise counts as
 * no area too.
 */
const SMALLEST_CROSS_SQUARED = 1e-20;

/** Measures an STL file. Throws only when the file can't be read. */
export function analyzeStl(filePath: string): Finding {
  // This and the read stay outside the try, so that file errors reach the caller and aren't
  // reported as a bad STL.
  const { size } = statSync(filePath);
  if (size < STL_HEADER_BYTES || size > MAX_3D_BYTES) return invalidStl("stl_size_invalid");
  const bytes = readFileSync(filePath);
  try {
    // Binary goes first because its free header may begin with "solid"; its exact length is the
    // stronger sign.
    return analyzeBinaryStl(bytes) ?? analyzeTextStl(bytes) ?? invalidStl("binary_length_or_triangle_count");
  } catch {
    return invalidStl("stl_parse_failed"); // such as a text longer than the platform can hold
  }
}

/** Null when the length doesn't fit the header: then the file may be a text. */
function analyzeBinaryStl(bytes: Buffer): Finding | null {
  const stl = openBinaryStl(bytes);
  // The count comes from the file itself, so it is held against the limit and the real length
  // before any triangle is measured. Four triangles need 84 + 4 * 50 = 284 bytes.
  if (stl.triangles === 0 || stl.triangles > MAX_TRIANGLES || bytes.length !== stl.expectedBytes) return null;
  const { min, max, volumeCm3, degenerateTriangles } = measureMesh(stl, { degenerateBelow: SMALLEST_CROSS_SQUARED });
  // Every coordinate goes into the volume, and finite ones are too small to make it infinite.
  if (!Number.isFinite(volumeCm3)) return invalidStl("non_finite_coordinate");
  return validStl("extension_binary_exact_length", "stl_binary", {
    format: "STL-Binary",
    triangles: stl.triangles,
    dimensions: { x: max.x - min.x, y: max.y - min.y, z: max.z - min.z },
    volumeCm3: Math.round(volumeCm3 * 1000) / 1000,
    health: degenerateTriangles > 0 ? "warning" : "ok",
    issues: degenerateTriangles > 0 ? ["degenerate_triangles"] : [],
    boundingBox: { minX: min.x, minY: min.y, minZ: min.z, maxX: max.x, maxY: max.y, maxZ: max.z },
  });
}

function analyzeTextStl(bytes: Buffer): Finding | null {
  // The first 256 bytes are enough for this test, and a character cut in two at their end does no
  // harm to it.
  const beginning = bytes.toString("utf8", 0, 256).trimStart();
  return beginning.startsWith("solid") ? analyzeAsciiStl(bytes) : null;
}

/** Counts the facets of a text STL; its size isn't measured. */
function analyzeAsciiStl(bytes: Buffer): Finding {
  const text = decodeUtf8(bytes);
  if (text === null) return invalidStl("ascii_decode_or_parse_failed");
  // "endsolid" must stand on the last written line, with or without a name behind it, which
  // reveals a text that was cut off. The first pattern also turns away words such as "solidify",
  // which pass the test on the beginning.
  if (!/^\s*solid(?:\s|$)/i.test(text) || !/endsolid(?:[ \t]|$)/i.test(lastLine(text))) {
    return invalidStl("ascii_framing");
  }
  let triangles = 0;
  // The whole match is dropped, which leaves 12 numbers: three of the normal and nine of the
  // corners.
  for (const [, ...numbers] of text.matchAll(FACET)) {
    // The pattern lets only digits through, yet 1e999 is still read as Infinity.
    if (!numbers.every((number) => Number.isFinite(Number(number)))) return invalidStl("non_finite_coordinate");
    if (++triangles > MAX_TRIANGLES) return invalidStl("triangle_limit");
  }
  if (triangles === 0) return invalidStl("ascii_triangle_count");
  const properties = { format: "STL-ASCII", triangles, health: "ok", issues: [] };
  return validStl("extension_ascii_syntax", "stl_ascii", properties);
}

/**
 * Only the number as a whole is captured; an inner capturing group would put fragments among the
 * 12 numbers. It takes "10", "-.5" and "1.e3", but not "nan".
 */
const NUMBER = String.raw`([+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?)`;
const POINT = [NUMBER, NUMBER, NUMBER];
const VERTEX = ["vertex", ...POINT];
const FACET_WORDS = [
  "facet",
  "normal",
  ...POINT,
  "outer",
  "loop",
  ...VERTEX,
  ...VERTEX,
  ...VERTEX,
  "endloop",
  "endfacet",
];
/**
 * matchAll demands the g flag and works on a copy, so this shared pattern keeps no position
 * between files.
 */
const FACET = new RegExp(FACET_WORDS.join(String.raw`\s+`), "gi");

function lastLine(text: string): string {
  const written = text.trimEnd();
  // Without any line break both searches give -1, and the slice from 0 is the whole text.
  return written.slice(Math.max(written.lastIndexOf("\n"), written.lastIndexOf("\r")) + 1);
}

function validStl(detectionMethod: string, parserUsed: string, properties: Properties): Finding {
  return { status: "recognized", detectedFormat: "STL", confidence: 1, detectionMethod, parserUsed, properties };
}

function invalidStl(reason: string): Finding {
  return {
    status: "rejected",
    detectedFormat: "STL",
    confidence: 0.95,
    detectionMethod: "extension_validation",
    parserUsed: null,
    warnings: [reason],
    fallbackReason: reason,
    properties: null,
  };
}
