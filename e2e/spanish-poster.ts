/*
 * Draws a PNG with Spanish lines, writes a small worker program into a folder, and reads English
 * text from a picture with tesseract. The three helpers share no state, so a caller may combine
 * them in any order.
 */
import { execFileSync } from "node:child_process";
import { join, resolve } from "node:path";
import { createCanvas } from "@napi-rs/canvas";
import { putFile } from "../testing/folders.ts";

export const POSTER_TEXTS = [
  "Lámpara de mesa",
  "Hecha a mano de madera",
  "Luz cálida para leer",
  "Envío gratis en dos días",
];

export function drawPoster(): Buffer {
  const canvas = createCanvas(900, 500);
  const context = canvas.getContext("2d");
  context.fillStyle = "#f6efe2";
  context.fillRect(0, 0, 900, 500);
  context.fillStyle = "#20304a";
  for (const [index, text] of POSTER_TEXTS.entries()) {
    // The first line is larger, and baselines go down in steps of 100 from 110, so the fourth lies
    // at 410 of 500.
    context.font = `${index === 0 ? 48 : 30}px sans-serif`;
    context.fillText(text, 60, 110 + index * 100);
  }
  return canvas.toBuffer("image/png");
}

/** The program that translates pictures gets no environment and no arguments: where the pictures lie stands in it. */
export function putWorkerProgram(folder: string, picturesFolder: string): string {
  const modules = ["dist/server/workers/ocr-runtime/ocr-application.js", "e2e/picture-stages.mjs"];
  // Made absolute against the current directory, because the program is written into another
  // folder, from where relative imports would be looked up.
  const [application, stages] = modules.map((path) => JSON.stringify(resolve(path)));
  const program = `
    import { createApplication } from ${application};
    import { createPictureStages } from ${stages};
    process.exit(createApplication(createPictureStages(${JSON.stringify(picturesFolder)}))(0, 1));
  `;
  return putFile(join(folder, "translate.mjs"), program);
}

export function readEnglish(picture: Uint8Array): string {
  const env = { ...process.env, OMP_THREAD_LIMIT: "1" }; // more threads take much longer on a busy machine
  // The two dashes stand for standard input and output, so no picture or text file has to be
  // written.
  const args = ["-", "-", "-l", "eng", "--psm", "11"];
  return execFileSync("tesseract", args, { input: picture, env, encoding: "utf8", stdio: "pipe" });
}
