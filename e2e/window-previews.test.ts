/*
 * Starts the desktop program once and checks previews in its window: covers and sizes of models,
 * and the drawing of a PDF page. Files go in through the server's API, called by the window's own
 * page, and assets are opened with that page's functions. As the work there goes on by itself, the
 * tests poll until the expected state is reached. The PDF is put together by hand, with a picture
 * made by ffmpeg.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createTestFolder } from "../testing/folders.ts";
import { findFreePort } from "../testing/free-port.ts";
import { BOX_SIZE, MODEL_FILES } from "../testing/model-files.ts";
import { threeMf } from "../testing/samples.ts";
import { openTestScreen } from "../testing/screen.ts";
import { killWindow, launchWindow, runInWindow } from "./desktop-program.ts";

// In the window the server answers nobody without its token, workers neither: what they load must be open to all.

let program: Awaited<ReturnType<typeof launchWindow>>;
let endAll: () => Promise<void>;
beforeAll(async () => {
  // The window needs a screen to open on, so this comes before the launch.
  const closeScreen = await openTestScreen();
  const userData = createTestFolder();
  program = await launchWindow(await findFreePort(), userData);
  // The screen closes after the window, and does so even when killing the window fails.
  endAll = () => killWindow(program, userData).finally(closeScreen);
});
afterAll(() => endAll());

/** Asks the server from the window's page, as everybody does there. */
function ask(path: string, body?: object): Promise<unknown> {
  // Without a body this is undefined, and the script text then reads `fetch("...", undefined)`, a
  // plain GET. With one, the body is turned into JSON twice: once as the content to send, and once
  // more as part of the options written into the script.
  const request = body && {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(body),
  };
  return runInWindow(program, `return (await fetch("${path}", ${JSON.stringify(request)})).json();`);
}

/** An asset of one file, named after it. */
async function addFile(filename: string, content: string | Uint8Array): Promise<string> {
  // The asset is created empty and gets its file by a second request, which needs the new id.
  const { id } = (await ask("/api/models", { name: filename })) as { id: string };
  await ask(`/api/models/${id}/upload`, { filename, data: Buffer.from(content).toString("base64") });
  return id;
}

/**
 * The assets were added without the page's list knowing, so it's fetched again before one can be
 * opened. An asset that still isn't found ends the test here instead of in a long wait.
 */
const openAsset = (id: string) =>
  runInWindow(
    program,
    `closeRightPanel(); await fetchModels(); if (!openDetail("${id}")) throw new Error("Not listed");`,
  );

/** The covers are made one after another, whenever the page has nothing else to do. */
const PATIENT = { timeout: 600_000 };

test("a model of each kind gets a cover, and opens in its size", PATIENT, async () => {
  const boxSize = `${BOX_SIZE.map((mm) => mm.toFixed(1)).join(" × ")} mm`;
  const models = ["stl", "ply", "obj", "fbx", "3ds", "gltf", "glb", "dae", "usdz"].map((extension) => ({
    name: `box.${extension}`,
    content: MODEL_FILES[extension]!(),
    size: boxSize,
  }));
  models.push({ name: "tetrahedron.3mf", content: threeMf(), size: "10.0 × 10.0 × 10.0 mm" });
  models.push({
    name: "triangle.step",
    content: readFileSync("testing/solids/triangle.step"),
    size: "10.0 × 10.0 × 10.0 mm",
  });
  const ids = new Map<string, string>();
  for (const { name, content } of models) ids.set(name, await addFile(name, content));

  // Answers names and not a number, so that a timeout tells which models have no cover. The limit
  // of 100 lies well above the eleven assets.
  const withoutCover = async () => {
    const { models } = (await ask("/api/models?limit=100")) as { models: { name: string; cover?: string }[] };
    return models.filter(({ cover }) => !cover).map(({ name }) => name);
  };
  await expect.poll(withoutCover, { timeout: 300_000 }).toEqual([]);
  for (const { name, size } of models) {
    await openAsset(ids.get(name)!);
    // The text outlives the model, the lines don't.
    const shownSize = () =>
      runInWindow(
        program,
        `
        const [lines, size] = ["dim-overlay", "viewer-dims"].map((id) => document.getElementById(id));
        return lines.checkVisibility() ? size.textContent : null;`,
      );
    await expect.poll(async () => [name, await shownSize()]).toEqual([name, size]);
  }
});

test("a PDF page has its Chinese text, whose font the file lacks, and its JPEG 2000 picture", async () => {
  await openAsset(await addFile("page.pdf", chinesePage()));
  // Null until the page has its canvas. Then the upper half is searched for a dark pixel and the
  // lower one for a red pixel. Pure red doesn't count as dark, because its red value is 255, so
  // the picture can't pass for text.
  const inks = () =>
    runInWindow(
      program,
      `
      const canvas = document.querySelector(".pdf-page canvas");
      if (!canvas) return null;
      const hasInk = (top, isInk) => {
        const { data } = canvas.getContext("2d").getImageData(0, top, canvas.width, canvas.height / 2);
        for (let at = 0; at < data.length; at += 4) if (isInk(data[at], data[at + 1])) return true;
        return false;
      };
      return {
        text: hasInk(0, (red) => red < 100),
        picture: hasInk(canvas.height / 2, (red, green) => red > 200 && green < 100),
      };`,
    );
  await expect.poll(inks).toEqual({ text: true, picture: true });
});

/** Two characters above a red picture. */
function chinesePage(): Buffer {
  // In a PDF, y grows upwards. The text starts at a height of 120, and the picture, scaled to 160
  // by 60 at 20/20, reaches up to 80. So they lie on either side of the middle of the 200 high
  // page, as the check for ink expects.
  const draw = "BT /F 60 Tf 20 120 Td <4E2D6587> Tj ET q 160 0 0 60 20 20 cm /P Do Q";
  // Only the name of the font is given and no font data, so the glyphs must come from the reader.
  const font = "/BaseFont /STSong-Light";
  const collection = "/CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 2 >>";
  // The place in this list decides the number: the first is object 1. References like `4 0 R`
  // break when entries are moved or inserted.
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
    `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] /Contents 4 0 R
      /Resources << /Font << /F 5 0 R >> /XObject << /P 7 0 R >> >> >>`,
    stream("", Buffer.from(draw)),
    `<< /Type /Font /Subtype /Type0 ${font} /Encoding /UniGB-UCS2-H /DescendantFonts [6 0 R] >>`,
    `<< /Type /Font /Subtype /CIDFontType0 ${font} ${collection} >>`,
    stream("/Type /XObject /Subtype /Image /Width 16 /Height 16 /Filter /JPXDecode", redJpeg2000()),
  ];
  const numbered = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj\n`);
  // Picture bytes have gone through strings by now. Latin1 maps each character back to the same
  // single byte, where UTF-8 would make two of those above 127.
  return Buffer.from(`%PDF-1.5\n${numbered.join("")}trailer << /Root 1 0 R >>\n`, "latin1");
}

/**
 * `Length` must count bytes, which here equals the number of characters, as latin1 gives one for
 * each byte.
 */
function stream(entries: string, content: Buffer): string {
  return `<< ${entries} /Length ${content.length} >> stream\n${content.toString("latin1")}\nendstream`;
}

/**
 * Makes a single red frame without any input file and takes it from standard output. Its 16 by 16
 * pixels must match the width and height that the PDF states.
 */
function redJpeg2000(): Buffer {
  const source = ["-f", "lavfi", "-i", "color=red:size=16x16", "-frames:v", "1"];
  const args = ["-v", "error", ...source, "-pix_fmt", "rgb24", "-c:v", "jpeg2000", "-f", "image2pipe", "-"];
  return execFileSync("ffmpeg", args);
}
