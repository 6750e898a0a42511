// How many triangles a second the STL and 3MF readers take in, beside plain reading of the same files.
// Run after a build: node bench/mesh-parsing.mjs
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { ZipFile } from "yazl";
import { openArchive } from "../dist/server/files/archive-reader.js";
import { analyzeStl } from "../dist/server/formats/parsers/stl.js";
import { analyze3mfFile } from "../dist/server/formats/parsers/threemf.js";
import { parseSTLFile } from "../dist/server/formats/stl-geometry.js";
import { writeBinaryStl } from "../dist/server/formats/stl-writer.js";
import { parseThreeMfParts } from "../dist/server/formats/threemf/threemf-parse.js";
import { wavySurface } from "./sample-mesh.mjs";

/**
 * An odd count has one middle value: sorted, the third of five times is the median that medianMs
 * picks.
 */
const RUNS = 5;

const folder = mkdtempSync(join(tmpdir(), "plivora-bench-"));
try {
  const mesh = wavySurface();
  // Each triangle is three point numbers in a row in tris. The default side of 700 points gives
  // 699 × 699 squares of two triangles, 977,202 in all.
  const triangles = mesh.tris.length / 3;
  const binary = write("surface.stl", writeBinaryStl(mesh));
  const text = write("text.stl", textStl(mesh));
  const archive = write("surface.3mf", await threeMf(mesh));

  console.log(`${triangles} triangles; reading alone in brackets`);
  print("binary STL, analysis of an import", binary, () => analyzeStl(binary));
  print("binary STL, measured on demand", binary, () => parseSTLFile(binary));
  print("text STL, analysis of an import", text, () => analyzeStl(text));
  print("3MF, analysis of an import (directory only)", archive, () => analyze3mfFile(archive, ""));
  print("3MF, parts for the viewer", archive, () => parseThreeMfParts(openArchive(archive), { packed: true }));

  // As a function declaration, it can be called by the lines above it in the same block, and it
  // reads their triangle count. The reader's runs are timed first, then the plain reading of the
  // same file.
  function print(what, path, parse) {
    // Triangles per millisecond divided by 1000 are millions per second: 977,202 triangles in 100
    // ms give 9.8.
    const rate = (ms) => `${(triangles / ms / 1000).toFixed(1)} million triangles/s`;
    const megabytes = (statSync(path).size / 1e6).toFixed(0);
    console.log(`${what}: ${rate(medianMs(parse))} (${megabytes} MB: ${rate(medianMs(() => readFileSync(path)))})`);
  }
} finally {
  rmSync(folder, { recursive: true, force: true });
}

function write(name, content) {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
}

/**
 * Nothing is awaited, so the work must be finished when it returns; of a promise only the time
 * until it is handed back would count.
 */
function medianMs(work) {
  const times = [];
  for (let run = 0; run < RUNS; run++) {
    const start = performance.now();
    work();
    times.push(performance.now() - start);
  }
  // Without the comparison, sort would order the times as text and put 10.2 before 9.8.
  return times.sort((a, b) => a - b)[Math.floor(RUNS / 2)];
}

function pointsOf({ verts }) {
  // Array.from makes a plain array that can hold text. The map of a Float64Array would turn the
  // four-decimal strings back into numbers, and "1.0000" would be written as 1.
  return Array.from({ length: verts.length / 3 }, (_, point) =>
    Array.from(verts.subarray(point * 3, point * 3 + 3), (value) => value.toFixed(4)),
  );
}

function textStl(mesh) {
  // The line of each point is built once here and then looked up by point number, since
  // neighbouring triangles share their corners.
  const vertices = pointsOf(mesh).map((point) => `vertex ${point.join(" ")}\n`);
  const facets = ["solid surface\n"];
  for (let at = 0; at < mesh.tris.length; at += 3) {
    const corners = Array.from(mesh.tris.subarray(at, at + 3), (point) => vertices[point]).join("");
    facets.push(`facet normal 0 0 1\nouter loop\n${corners}endloop\nendfacet\n`);
  }
  return `${facets.join("")}endsolid surface\n`;
}

function threeMf(mesh) {
  const vertices = pointsOf(mesh).map(([x, y, z]) => `<vertex x="${x}" y="${y}" z="${z}"/>`);
  const triangles = [];
  for (let at = 0; at < mesh.tris.length; at += 3) {
    const [v1, v2, v3] = mesh.tris.subarray(at, at + 3);
    triangles.push(`<triangle v1="${v1}" v2="${v2}" v3="${v3}"/>`);
  }
  const object = `<mesh><vertices>${vertices.join("")}</vertices><triangles>${triangles.join("")}</triangles></mesh>`;
  // The build section names the object by its id, so both must stay "1" together.
  const model = `<model><resources><object id="1">${object}</object></resources><build><item objectid="1"/></build></model>`;
  const archive = new ZipFile();
  archive.addBuffer(Buffer.from("<Types/>"), "[Content_Types].xml");
  archive.addBuffer(Buffer.from(model), "3D/3dmodel.model");
  // The output stream ends only after this call; without it the promise from buffer() would never
  // be fulfilled.
  archive.end();
  return buffer(archive.outputStream);
}
