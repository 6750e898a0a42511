/*
 * Opens an asset with two 3D files and a photo in a real page, and follows its strip of pictures
 * while files are added and a 3MF file is split. The steps build on each other: each finds the
 * files that the former ones left.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { MODEL_FILES } from "../testing/model-files.ts";
import { png, threeMf } from "../testing/samples.ts";
import { runProgram } from "./running-program.ts";

const FILES: Readonly<Record<string, Buffer | string>> = {
  "parts.3mf": threeMf(),
  "box.obj": MODEL_FILES.obj!(),
  "photo.png": png(40, 30),
};

const program = runProgram(({ addAsset }) => addAsset("Box", FILES));

/** The pictures of the 3D files that can be seen; each is drawn once and kept by the server. */
const pictures = (page: Page) =>
  page
    .locator("#model-file-strip img")
    .evaluateAll((all) =>
      (all as HTMLImageElement[]).map((one) => one.naturalWidth > 0 && one.getAttribute("src")!.slice(0, 8)),
    );
/** One that was just drawn. When the list is shown anew, it comes from the server, too. */
const NEW = expect.stringMatching(/^(data:ima|\/covers\/)$/);

test("3D files are pictured, looked at with the keyboard, and added", async () => {
  const { page, problems } = await program.openWindow();
  await page.locator(".asset-card").click();
  // A picture that hasn't loaded yields false instead of the start of its address, so this polls
  // until both are drawn. The photo adds no entry.
  await expect.poll(() => pictures(page)).toEqual([NEW, NEW]);
  await page.getByRole("button", { name: "box.obj" }).press("Enter");
  await expect.poll(() => page.locator("#viewer-dims").textContent()).toBe("10.0 × 20.0 × 30.0 mm");

  // Waiting begins before the key is pressed, or the event could be missed.
  const choosing = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "Add file" }).press("Enter");
  const buffer = Buffer.from(MODEL_FILES.stl!());
  await (await choosing).setFiles({ name: "new part.stl", mimeType: "", buffer });
  await page.locator("#model-file-strip .active").getByText("new part.stl").waitFor();
  // The strip was shown anew, so the first two pictures must now come from the server; only the
  // added file may still be a fresh drawing.
  await expect.poll(() => pictures(page)).toEqual(["/covers/", "/covers/", NEW]);

  await page.getByRole("tab", { name: "Files" }).click();
  await page.locator("#file-list").getByTitle("Split 3MF").click();
  await page.getByRole("dialog").getByRole("button", { name: "OK" }).click();
  await page.locator("#model-file-strip").getByText("part_1.stl").waitFor();

  await page.getByRole("button", { name: "photo.png" }).press("Enter");
  await page.locator("#viewer-thumb-img").waitFor();
  expect(problems).toEqual([]);
});
