// The stages that translate the Spanish text of a picture into English: tesseract reads, apertium translates, a canvas
// paints over the old text and writes the new one. One process translates one picture, which the canvas holds meanwhile.
import { execFileSync } from "node:child_process";
import { fileURLToPath } from "node:url";
import { createCanvas, Image } from "@napi-rs/canvas";

const storedPicture = fileURLToPath(new URL("stored-picture.mjs", import.meta.url));
/** Of a text, the pixels around it whose colour is mixed with that of its ground. */
const EDGE = 3;

/** `rootDir` is the object store in which the pictures lie. */
export function createPictureStages(rootDir) {
  const original = new Image();
  let canvas;
  const keep = (picture) => String(run(process.execPath, [storedPicture, rootDir], picture.toBuffer("image/png")));
  return {
    detect: timed(({ sourceAssetId }) => {
      const picture = run(process.execPath, [storedPicture, rootDir, sourceAssetId]);
      original.src = picture;
      canvas = createCanvas(original.width, original.height);
      canvas.getContext("2d").drawImage(original, 0, 0);
      const words = run("tesseract", ["-", "-", "-l", "spa", "--psm", "11", "tsv"], picture);
      return { regions: linesOf(String(words)) };
    }),
    translate: timed(({ detect: { regions } }) => {
      const paragraphs = regions.map(({ sourceText }) => sourceText).join("\n\n");
      // Apertium opens its input by name, which only works with a pipe of the shell's.
      const translated = String(run("sh", ["-c", "cat | apertium -u spa-eng"], paragraphs));
      const translations = translated.split("\n\n");
      return { regions: regions.map((region, index) => ({ ...region, translatedText: translations[index].trim() })) };
    }),
    erase: timed(({ detect: { regions } }) => {
      for (const { bbox } of regions) paintOver(canvas, bbox);
      return { erasedAssetId: keep(canvas) };
    }),
    layout: timed(({ translate: { regions } }) => {
      for (const region of regions) write(canvas, region, original);
      return { outputAssetId: keep(canvas) };
    }),
    review: timed(({ detect: { regions } }) => {
      const isUnsure = regions.some(({ confidence }) => confidence < 0.6);
      return { audit: isUnsure ? [{ stage: "review", code: "text.unsure", severity: "warning" }] : [] };
    }),
    repair: timed(({ layout: { outputAssetId } }) => ({ outputAssetId, audit: [] })),
    preview: timed(({ sourceAssetId, repair: { outputAssetId } }) => {
      const both = createCanvas(canvas.width * 2, canvas.height);
      both.getContext("2d").drawImage(original, 0, 0);
      both.getContext("2d").drawImage(canvas, canvas.width, 0);
      return { beforeAssetId: sourceAssetId, afterAssetId: outputAssetId, comparisonAssetId: keep(both) };
    }),
  };
}

function timed(work) {
  return (state) => {
    const begun = performance.now();
    const output = work(state);
    return { ...output, durationMs: Math.round(performance.now() - begun) };
  };
}

function run(program, args, input) {
  // On a busy machine, tesseract's threads hold each other up.
  return execFileSync(program, args, { input, env: { OMP_THREAD_LIMIT: "1" }, maxBuffer: 64 * 1024 * 1024 });
}

/** Tesseract answers a row for each line, and after it one for each of its words. */
function linesOf(table) {
  const rows = table.split("\n").map((row) => row.split("\t"));
  return rows.flatMap(([level, ...cells], index) => {
    if (level !== "4") return [];
    const afterwards = rows.slice(index + 1);
    const length = afterwards.findIndex(([level]) => level !== "5");
    const words = afterwards.slice(0, length < 0 ? undefined : length);
    const [x, y, width, height] = cells.slice(5, 9).map(Number);
    return {
      regionId: `line-${index}`,
      bbox: { x, y, width, height },
      sourceText: words.map((word) => word[11]).join(" "),
      confidence: Math.min(...words.map((word) => Number(word[10]))) / 100,
    };
  });
}

function paintOver(canvas, { x, y, width, height }) {
  const context = canvas.getContext("2d");
  context.fillStyle = colourOf(context.getImageData(x - EDGE, y - EDGE, 1, 1).data);
  context.fillRect(x - EDGE, y - EDGE, width + 2 * EDGE, height + 2 * EDGE);
}

/** In the old text's place, size and colour, or smaller where the picture would end before it. */
function write(canvas, { bbox, sourceText, translatedText }, original) {
  const context = canvas.getContext("2d");
  const widthOf = (text) => {
    context.font = "100px sans-serif";
    return context.measureText(text).width / 100;
  };
  const room = canvas.width - bbox.x - EDGE;
  const size = Math.min(bbox.width / widthOf(sourceText), room / widthOf(translatedText));
  context.font = `${size}px sans-serif`;
  context.fillStyle = inkOf(original, bbox);
  context.fillText(translatedText, bbox.x, bbox.y + context.measureText(sourceText).actualBoundingBoxAscent);
}

/** The colour that differs most from the ground's. */
function inkOf(original, { x, y, width, height }) {
  const canvas = createCanvas(width, height);
  const context = canvas.getContext("2d");
  context.drawImage(original, -x, -y);
  const { data } = context.getImageData(0, 0, width, height);
  const pixels = Array.from({ length: width * height }, (_, index) => data.subarray(index * 4, index * 4 + 3));
  const distance = (pixel) => pixel.reduce((sum, value, channel) => sum + Math.abs(value - data[channel]), 0);
  return colourOf(pixels.reduce((ink, pixel) => (distance(pixel) > distance(ink) ? pixel : ink)));
}

function colourOf([red, green, blue]) {
  return `rgb(${red} ${green} ${blue})`;
}
