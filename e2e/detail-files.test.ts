import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { MODEL_FILES } from "../testing/model-files.ts";
import { png, threeMf } from "../testing/samples.ts";
import { openBrowser } from "./browser.ts";
import { openDesktopWindow } from "./desktop-window.ts";
import { startPlivora } from "./plivora.ts";

const FILES: Readonly<Record<string, Buffer | string>> = {
  "parts.3mf": threeMf(),
  "box.obj": MODEL_FILES.obj!(),
  "photo.png": png(40, 30),
};

let browser: Browser;
let plivora: Awaited<ReturnType<typeof startPlivora>>;
beforeAll(async () => {
  [browser, plivora] = await Promise.all([openBrowser(), startPlivora()]);
  const { id } = await post("/api/models", { name: "Box" });
  for (const [filename, content] of Object.entries(FILES)) {
    await post(`/api/models/${id}/upload`, { filename, data: Buffer.from(content).toString("base64") });
  }
}, 30_000);
afterAll(async () => {
  await browser?.close();
  await plivora?.stop();
});

async function post(path: string, body: object): Promise<{ id: string }> {
  const answer = await fetch(plivora.address + path, {
    method: "POST",
    headers: { "Content-Type": "application/json", Origin: plivora.address },
    body: JSON.stringify(body),
  });
  if (!answer.ok) throw new Error(await answer.text());
  return answer.json();
}

/** The pictures of the 3D files; each is drawn once and kept by the server. */
const pictures = (page: Page) =>
  page.locator("#model-file-strip img").evaluateAll((all) => all.map((one) => one.getAttribute("src")!.slice(0, 8)));

test("3D files are pictured, looked at with the keyboard, and added", async () => {
  const { page, problems } = await openDesktopWindow(browser, plivora.address);
  await page.locator(".asset-card").click();
  await expect.poll(() => pictures(page)).toEqual(["data:ima", "data:ima"]);
  await page.getByRole("button", { name: "box.obj" }).press("Enter");
  await expect.poll(() => page.locator("#viewer-dims").textContent()).toBe("10.0 × 20.0 × 30.0 mm");

  const choosing = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "Add file" }).press("Enter");
  const buffer = Buffer.from(MODEL_FILES.stl!());
  await (await choosing).setFiles({ name: "new part.stl", mimeType: "", buffer });
  await page.locator("#model-file-strip .active").getByText("new part.stl").waitFor();
  await expect.poll(() => pictures(page)).toEqual(["/covers/", "/covers/", "data:ima"]);

  await page.getByRole("tab", { name: "Files" }).click();
  await page.locator("#file-list").getByTitle("Split 3MF").click();
  await page.getByRole("dialog").getByRole("button", { name: "OK" }).click();
  await page.locator("#model-file-strip").getByText("part_1.stl").waitFor();

  await page.getByRole("button", { name: "photo.png" }).press("Enter");
  await page.locator("#viewer-thumb-img").waitFor();
  expect(problems).toEqual([]);
});
