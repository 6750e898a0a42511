import { expect, test } from "vitest";
import { runProgram } from "./running-program.ts";

const program = runProgram();

test("the page starts under the desktop window's headers without a complaint", async () => {
  const { page, problems } = await program.openWindow({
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
  const { page } = await program.openWindow();
  await page.route("**/api/desktop-session/status", (route) => route.fulfill({ status: 401, json: {} }));
  await page.reload();
  await page.getByRole("alert").getByText("Open in Browser").waitFor();
  expect(await page.locator("#app-body").count()).toBe(0);
});
