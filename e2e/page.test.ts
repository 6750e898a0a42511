import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openBrowser } from "./browser.ts";
import { openDesktopWindow } from "./desktop-window.ts";
import { startPlivora } from "./plivora.ts";

let browser: Browser;
let plivora: Awaited<ReturnType<typeof startPlivora>>;
beforeAll(async () => {
  browser = await openBrowser();
  plivora = await startPlivora();
}, 30_000);
afterAll(async () => {
  await browser?.close();
  await plivora?.stop();
});

test("the page starts under the desktop window's headers without a complaint", async () => {
  const { page, problems } = await openDesktopWindow(browser, plivora.address, {
    isPrivacyAccepted: false,
    language: "zh",
  });
  await page.getByRole("button", { name: "我知道了" }).press("Escape");
  expect(await page.evaluate(() => localStorage.getItem("plivora.privacy-notice.v1"))).toBe("accepted");
  await page.locator("#activity-btn").click();
  await page.getByText("暂无活动").waitFor();
  expect(await page.getAttribute("html", "lang")).toBe("zh");
  expect(problems).toEqual([]);

  await page.evaluate(() => document.head.append(Object.assign(document.createElement("script"), { text: "1" })));
  await expect.poll(() => problems.join()).toContain("Content Security Policy"); // the headers are really there
});

test("without a session the page says how to get one, and nothing else", async () => {
  const { page } = await openDesktopWindow(browser, plivora.address);
  await page.route("**/api/desktop-session/status", (route) => route.fulfill({ status: 401, json: {} }));
  await page.reload();
  await page.getByRole("alert").getByText("Open in Browser").waitFor();
  expect(await page.locator("#app-body").count()).toBe(0);
});
