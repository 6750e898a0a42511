/*
 * Opens the viewer page in a real browser against a running server, and checks what it shows for
 * models, drawings and other files. The setup builds that page into the downloads folder, puts
 * sample files beside it, and opens a single window. All tests then work on this one page, mostly
 * by sending it script texts that call `viewer`. Routes that a test sets stay in force for the
 * later ones unless it takes them away, and so does the state of the viewer.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { build } from "vite";
import { expect, test } from "vitest";
import { BOX_SIZE, MODEL_FILES, meshPartsPayload } from "../testing/model-files.ts";
import { gcode, png, threeMf } from "../testing/samples.ts";
import { runProgram } from "./running-program.ts";

let page: Page;
let problems: string[];
const program = runProgram(async ({ address, downloadsFolder, openWindow }) => {
  const downloads = downloadsFolder();
  await build({ configFile: "e2e/viewer-page.config.mjs", build: { outDir: join(downloads, "viewer") } });
  for (const [extension, make] of Object.entries(MODEL_FILES))
    writeFileSync(join(downloads, `box.${extension}`), make());
  const model = JSON.parse(String(MODEL_FILES.gltf!()));
  // The sample carries its geometry as a data URI, whose part after the comma is base64. Moved to
  // a file of its own, it makes the viewer fetch a second file. The name holds a space on disk but
  // `%20` in the model, as a URI needs it, so the test also covers the way between the two.
  const [, data] = model.buffers[0].uri.split(",");
  writeFileSync(join(downloads, "its data.bin"), Buffer.from(data, "base64"));
  model.buffers[0].uri = "its%20data.bin";
  writeFileSync(join(downloads, "two files.gltf"), JSON.stringify(model));
  writeFileSync(join(downloads, "print.gcode"), gcode({ thumbnail: png(64, 48) }));
  mkdirSync(join(downloads, "a b"));
  writeFileSync(join(downloads, "a b", "näme.3mf"), threeMf());
  ({ page, problems } = await openWindow());
  await page.goto(`${address()}/downloads/viewer/index.html`);
  // A string is evaluated in the page until it's truthy. The page's script sets `window.viewer`,
  // and no test can call the viewer before that.
  await page.waitForFunction("window.viewer");
  // Emptied in place, so that `problems` stays the array which the window handed over. What came
  // up while the page loaded doesn't count for the tests.
  problems.length = 0;
});

/** Formats that the server reads; where its routes aren't asked, their answers are made here. */
const SERVED: Record<string, object | string> = {
  "/api/cad-mesh": meshPartsPayload(),
  "/api/amf-mesh": meshPartsPayload(),
  "/api/dxf-svg": '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><path d="M1 1h7v7z"/></svg>',
  "/api/plt-svg": '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><path d="M1 1h7v7z"/></svg>',
};

/** Shows a file in the viewer; answers "loaded", or what went wrong. */
const open = (url: string) => page.evaluate<string>(`viewer.open(${JSON.stringify(url)})`);

/** The share of the picture that the model takes. */
const shareOfModel = () =>
  page.evaluate<number>(`(() => {
    const picture = viewer.takeViewerPicture();
    if (!picture) return 0;
    const copy = new OffscreenCanvas(picture.width, picture.height).getContext("2d");
    copy.drawImage(picture, 0, 0);
    const { data } = copy.getImageData(0, 0, picture.width, picture.height);
    let count = 0;
    for (let i = 0; i < data.length; i += 4) if (data[i + 1] > 100) count++;
    return count / (data.length / 4);
  })()`);

test("every format shows its model in its real size", async () => {
  for (const [route, answer] of Object.entries(SERVED)) {
    const reply = typeof answer === "string" ? { body: answer, contentType: "image/svg+xml" } : { json: answer };
    await page.route(`**${route}?*`, (request) => request.fulfill(reply));
  }
  // One decimal for each edge, so 20 becomes "20.0".
  const size = BOX_SIZE.map((mm) => mm.toFixed(1)).join(" × ");
  const names = Object.keys(MODEL_FILES).concat("amf", "step", "3dm");
  for (const extension of names) {
    // The extension stands on both sides, so that a failed comparison tells which format it was.
    expect([extension, await open(`/downloads/box.${extension}`)]).toEqual([extension, "loaded"]);
    expect([extension, await page.locator("#viewer-dims").textContent()]).toEqual([extension, `${size} mm`]);
    // The callback and the size text could both be right above an empty canvas. So more than a
    // twentieth of the pixels must be bright enough in green to count as model.
    expect(await shareOfModel()).toBeGreaterThan(0.05);
  }
  // Still the text of the last box from the loop: 6.0 cm³ are 6000 mm³.
  expect(await page.locator("#vol-display").textContent()).toBe("Mesh Volume: 6.0 cm³");
  expect(await open("/downloads/two%20files.gltf")).toBe("loaded");
  for (const extension of ["dxf", "plt"]) {
    expect(await open(`/downloads/drawing.${extension}`)).toBe("loaded");
    expect(await page.frameLocator("#viewer-img-preview iframe").locator("path").count()).toBe(1);
  }
  expect(await open("/downloads/print.gcode")).toBe("loaded");
  expect(await page.locator("#viewer-thumb-img").isVisible()).toBe(true);
  // The frame of the drawing before must be gone, not just covered by the thumbnail.
  expect(await page.locator("#viewer-img-preview iframe").count()).toBe(0);
  // The setup writes no such file. Opening it still answers "loaded", and the placeholder explains
  // the format instead of a model.
  expect(await open("/downloads/part.x_t")).toBe("loaded");
  expect(await page.locator("#viewer-placeholder").textContent()).toContain("from Parasolid");
  expect(problems).toEqual([]);
});

test("a part can be picked, alone and back again, and a turn of the view picks none", async () => {
  const answer = meshPartsPayload(["Lid", "Case"]);
  await page.route("**/api/3mf-parts?*", (request) => request.fulfill({ json: answer }));
  expect(await open("/downloads/two.3mf")).toBe("loaded");
  const options = await page.locator("#ctrl-parts-select option").allTextContents();
  expect(options).toEqual(["Show All", "1. Lid", "2. Case"]);
  const canvas = page.locator("#viewer-canvas");
  const card = page.locator("#part-select-overlay");
  // Without a position the click goes to the middle of the canvas, where it has to meet a part.
  await canvas.click();
  expect(await card.textContent()).toContain("1 / 2");
  expect(await page.locator("#pso-split-actions").isVisible()).toBe(true);
  // The pointer still lies where the click was. Pressing there and moving before the release makes
  // a drag, which must leave the choice as it is.
  await page.mouse.down();
  await page.mouse.move(600, 300);
  await page.mouse.up();
  expect(await card.isVisible()).toBe(true);
  // Close to the left edge the click meets no part, and that ends the choice.
  await canvas.click({ position: { x: 5, y: 60 } });
  expect(await card.isVisible()).toBe(false);
  await page.unroute("**/api/3mf-parts?*");
});

test("the wheel brings the model nearer", async () => {
  expect(await open("/downloads/box.stl")).toBe("loaded");
  const canvas = page.locator("#viewer-canvas");
  await canvas.hover();
  let picture = await canvas.screenshot();
  // Each call takes a new screenshot and compares it with the one before, so true means that the
  // view has come to rest. The first poll has to wait for this: if the picture were still changing
  // by itself, the second poll would succeed without any effect of the wheel.
  const isSeenAsBefore = async () => {
    const last = picture;
    picture = await canvas.screenshot();
    return picture.equals(last);
  };
  await expect.poll(isSeenAsBefore).toBe(true);
  await page.mouse.wheel(0, -400);
  await expect.poll(isSeenAsBefore).toBe(false);
});

test("of two files in a row only the second one is shown, and reports", async () => {
  // Filled by the route handler once the request for slow.stl arrives. Until the test calls it,
  // that request stays unanswered, so the second file overtakes the first.
  let answerFirst = () => {};
  await page.route("**/slow.stl", (route) => {
    answerFirst = () => void route.fulfill({ path: join(program.downloadsFolder(), "box.stl") });
  });
  // Success and failure both push the name, so a report of the first file would show up either
  // way.
  await page.evaluate(`
    reports = [];
    for (const name of ["slow", "box"]) {
      viewer.loadModelPreview("/downloads/" + name + ".stl", () => reports.push(name), () => reports.push(name));
    }`);
  await expect.poll(() => page.evaluate("reports")).toEqual(["box"]);
  // The late answer arrives while the next file is being opened. The list must still hold "box"
  // alone afterwards.
  answerFirst();
  expect(await open("/downloads/gone.stl")).toContain("Not found");
  expect(await page.evaluate("reports")).toEqual(["box"]);
  expect(await shareOfModel()).toBe(0); // nothing is left of the one before
  expect(await page.locator("#viewer-placeholder").textContent()).toBe("3D model failed to load");
});

/**
 * `shows` is a selector that must appear inside the preview, and `label` the text below it, empty
 * where only a note is shown. The broken PNG has the right extension but can't be decoded, so it
 * ends with the same kind of note as JSON.
 */
const media = [
  { name: "red.png", content: png(), shows: "img#viewer-thumb-img", label: "PNG Image Preview" },
  { name: "broken.png", content: "no picture", shows: "text=PNG file (no built-in preview)", label: "" },
  {
    name: "sign.svg",
    content: '<svg xmlns="http://www.w3.org/2000/svg"/>',
    shows: "img.drawing",
    label: "SVG Image Preview",
  },
  { name: "beep.wav", content: silence(), shows: "audio", label: "Audio File Preview" },
  { name: "list.csv", content: "a,b", shows: "th", label: "CSV Spreadsheet Preview" },
  { name: "data.json", content: "{}", shows: "text=JSON file (no built-in preview)", label: "" },
];
test("other files take the model's place, and leave it to the next one", async () => {
  for (const { name, content, shows, label } of media) {
    writeFileSync(join(program.downloadsFolder(), name), content);
    await page.evaluate(`viewer.loadModelPreview("/downloads/box.stl")`); // comes too late
    await page.evaluate(`viewer.showMediaPreview("/downloads/${name}", "${name.split(".")[1]}")`);
    await page.locator("#viewer-img-preview").locator(shows).first().waitFor();
    expect([name, await page.locator("#viewer-thumb-label").textContent()]).toEqual([name, label]);
    expect(await page.locator("#dim-overlay").isVisible()).toBe(false); // the lines would be drawn across it
  }
  expect(await open("/downloads/box.stl")).toBe("loaded");
  expect(await page.locator("#viewer-img-preview").isVisible()).toBe(false);
  expect(await page.locator(".dynamic-media").count()).toBe(0);
});

test("a model becomes the cover of the asset that is still open a moment later", async () => {
  const covers: string[] = [];
  await page.route("**/api/models/*/cover", async (route) => {
    // In ".../api/models/open/cover" the second segment from the end is the id. Id and picture go
    // into one flat list, two entries for each cover.
    covers.push(route.request().url().split("/").at(-2)!, route.request().postDataJSON().coverDataUrl);
    await route.fulfill({ json: {} });
  });
  // A single star doesn't match a slash, so requests that end in "/cover" still reach the handler
  // above.
  await page.route("**/api/models/*", (route) => route.fulfill({ json: { preview_status: "failed" } }));
  // From here on the page claims that "open" is the current asset, so "left" plays one that the
  // user has already gone away from.
  await page.evaluate(`viewer.connectViewer({ ...viewer.standBy, getCurrentModelId: () => "open" })`);
  for (const asset of ["left", "open"]) {
    // The timer starts only if the call returns nothing truthy. Its 600 ms give each asset time to
    // send a cover, so that a wrong one for "left" would come first in the list.
    await page.evaluate(
      `new Promise((done) => viewer.loadModelPreviewWithCover("/downloads/box.stl", "${asset}") || setTimeout(done, 600))`,
    );
  }
  await expect.poll(() => covers).toEqual(["open", expect.stringMatching(/^data:image\/jpeg;base64,/)]);
  const thumbnail = (name: string) =>
    page.evaluate(`viewer.renderThumbnail("/downloads/${name}", "${name.split(".")[1]}")`);
  expect(await thumbnail("box.glb")).toMatch(/^data:image\/jpeg/);
  expect(await thumbnail("gone.stl")).toBeNull();
});

/**
 * Being a function declaration, it can be called by the table further up. The header's data length
 * `\x40` is 64 and must agree with the bytes appended. In unsigned 8-bit sound 128 is the middle,
 * thus no tone. Encoding as latin1 turns each character into exactly one byte.
 */
function silence(): Buffer {
  const header = Buffer.from(
    "RIFF\0\0\0\0WAVEfmt \x10\0\0\0\x01\0\x01\0\x40\x1f\0\0\x40\x1f\0\0\x01\0\x08\0data\x40\0\0\0",
    "latin1",
  );
  return Buffer.concat([header, Buffer.alloc(64, 128)]);
}
