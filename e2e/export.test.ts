import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openBrowser } from "./browser.ts";
import { openDesktopWindow } from "./desktop-window.ts";
import { startPlivora } from "./plivora.ts";

let browser: Browser;
let plivora: Awaited<ReturnType<typeof startPlivora>>;
beforeAll(async () => {
  [browser, plivora] = await Promise.all([openBrowser(), startPlivora()]);
  const answer = await fetch(`${plivora.address}/api/upload-file`, {
    method: "POST",
    headers: { "Content-Type": "application/json", Origin: plivora.address },
    body: JSON.stringify({ filename: "box.stl", data: btoa("solid box") }),
  });
  expect(answer.ok).toBe(true);
}, 30_000);
afterAll(async () => {
  await browser?.close();
  await plivora?.stop();
});

test("an asset is exported with the keyboard alone, and the focus comes back to it", async () => {
  const { page, problems } = await openDesktopWindow(browser, plivora.address);
  await page.addInitScript(() => {
    const started: unknown[] = [];
    const desktopBridge = {
      isDesktop: true,
      chooseExportDirectory: async () => ({ capabilityId: "folder" }),
      preflightExportToComputer: async () => ({ ready: true, totalFiles: 1, totalBytes: 9, outputName: "box" }),
      startExportToComputer: async ({ runId, request }: { runId: string; request: unknown }) => {
        started.push(request);
        return { runId, status: "completed", exportedFiles: 1, destination: "/box" };
      },
    };
    Object.assign(window, { desktopBridge, started });
  });
  await page.reload();
  const card = page.locator(".asset-card");
  const openOptions = async () => {
    await card.focus(); // its buttons appear
    await card.locator('[data-action="more"]').press("Enter");
    await page.getByRole("menuitem", { name: "Export to Computer" }).press("Enter");
    await page.getByRole("dialog", { name: "Export options" }).waitFor();
  };
  await openOptions();
  await page.keyboard.press("Escape");
  await openOptions();
  await page.keyboard.press("Tab");
  await page.keyboard.press("Space");
  await page.getByRole("button", { name: "Continue" }).press("Enter");
  await page.getByRole("button", { name: "Start export" }).press("Enter");
  await page.getByRole("button", { name: "Show in Folder" }).waitFor();
  expect(await page.evaluate("started")).toMatchObject([{ conflictPolicy: "rename", includeMetadataManifest: false }]);
  expect(await card.evaluate((element) => element.contains(document.activeElement))).toBe(true);
  expect(problems).toEqual([]);
});
