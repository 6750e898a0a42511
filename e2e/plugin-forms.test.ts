/*
 * Works built-in plug-ins through the page as a user does, then checks the notice, the file or the
 * dialog that comes of it. One program and one page, opened before the first test, serve the whole
 * file, so what a test leaves behind is there for the next. The switch to Chinese therefore comes
 * last: the tests before it find their buttons and notices by English words.
 */
import { chmodSync, readFileSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { setEnvironment } from "../testing/environment.ts";
import { createTestFolder, putFile } from "../testing/folders.ts";
import { openBuiltInPlugins } from "./built-in-plugins.ts";
import { untilTold } from "./notice.ts";

const PLUGINS = ["blend-to-glb", "f3d-to-step", "ocr-image-translator", "seo-optimizer", "watermark-processor"];

/** Stands in for Blender: writes the file that its last argument names. */
const BLENDER = `#!/bin/sh
for output; do :; done
printf glTF > "$output"
`;

let program: Awaited<ReturnType<typeof openBuiltInPlugins>>;
let page: typeof program.page;
let restoreEnvironment: () => void;
beforeAll(async () => {
  const programs = createTestFolder();
  chmodSync(putFile(join(programs, "blender"), BLENDER), 0o755);
  restoreEnvironment = setEnvironment({ PATH: `${programs}:${process.env.PATH}` });
  program = await openBuiltInPlugins(PLUGINS);
  page = program.page;
});
afterAll(async () => {
  await program?.close();
  restoreEnvironment();
});

test("the menu of an asset makes a GLB file of its Blender project", async () => {
  const folderPath = createTestFolder();
  // The capitals are part of the check: the ending has to be recognised in this form too, while
  // the result is expected as Dragon.glb.
  putFile(join(folderPath, "Dragon.BLEND"), "BLENDER");
  await program.ask("/api/scan-and-import", { folderPath, confirmed: true });
  const card = page.locator(".asset-card", { hasText: "Dragon" });
  const convert = async (entry: string, notice: string) => {
    await card.click({ button: "right" });
    await page.getByText(entry).click();
    await untilTold(page, notice);
  };
  await convert("Convert to STEP (Fusion 360)", "This asset has no .f3d file");
  await convert("Convert to GLB (Blender)", "Conversion done — GLB file added");
  const { models } = await program.ask<{ models: { folder: string; files: { localName: string }[] }[] }>("/api/models");
  const { folder, files } = models[0]!;
  expect(files.map(({ localName }) => localName)).toEqual(["Dragon.BLEND", "Dragon.glb"]);
  expect(readFileSync(join(program.userData, "downloads", folder, "Dragon.glb"), "utf8")).toBe("glTF");
});

test("a form covers the page, and its task puts a watermark on a picture", async () => {
  const white = sharp({ create: { width: 200, height: 100, channels: 3, background: "#fff" } });
  const picture = putFile(join(program.userData, "downloads/vase.png"), await white.png().toBuffer());
  await page.locator("#browse-btn").click();
  await page.getByRole("button", { name: "Watermark", exact: true }).click();
  const form = page.getByRole("dialog", { name: "Watermark Processing" });
  await page.keyboard.press("Shift+Tab"); // from the first field to the last button
  await page.keyboard.press("Enter");
  await form.getByText("Provide at least one image path and text or a logo").waitFor();
  // Focus goes round: from the last button, Tab leads back to the first field, which takes the
  // path.
  await page.keyboard.press("Tab");
  await page.keyboard.type(`${picture}\n`);
  await page.keyboard.press("Escape");
  await form.getByLabel("Opacity").fill("101");
  await form.getByLabel("Text watermark").fill("Mine");
  await page.keyboard.press("Enter");
  expect(await form.getByLabel("Opacity").evaluate((field: HTMLInputElement) => field.validity.valid)).toBe(false);
  await form.getByLabel("Opacity").fill("100");
  await form.getByLabel("Text color").fill("#ff0000");
  await form.getByRole("button", { name: "Create watermark task" }).click();
  await untilTold(page, "Watermark task created");
  await form.waitFor({ state: "detached" });

  const marked = join(program.userData, "downloads/watermarked/vase_watermarked.png");
  // White has green 255 and #ff0000 has green 0, so the lowest green drops to 0 once one pixel is
  // covered in full. At half opacity it would stop near 128, hence the 100 above.
  const readGreen = async () => (await sharp(marked).stats()).channels[1]!.min;
  // Until the picture can be read the answer is null, which keeps the poll going.
  await expect.poll(() => readGreen().catch(() => null)).toBe(0);
});

test("plug-ins speak the page's language at once, also on buttons that are there", async () => {
  await page.locator("#lang-select").evaluate((select: HTMLSelectElement) => {
    select.value = "zh";
    select.dispatchEvent(new Event("change"));
  });
  await page.getByRole("button", { name: "图片文字翻译" }).click();
  await page.getByRole("dialog", { name: "图片文字识别与原位翻译" }).getByRole("button", { name: "关闭" }).click();
  expect(await page.getByRole("dialog").count()).toBe(0);
});
