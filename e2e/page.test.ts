import { expect, test } from "vitest";
import { openBrowser } from "./browser.ts";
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

test("as many pages as a browser has connections for a site all work, also when the first one is closed", async () => {
  const { page } = await program.openWindow();
  const context = page.context();
  for (let count = 1; count < 6; count++) await (await context.newPage()).goto(program.address());
  for (const name of ["First news", "Second news"]) {
    await program.addAsset(name, {});
    for (const open of context.pages()) await open.locator(".asset-card", { hasText: name }).waitFor();
    await context.pages()[0]!.close();
  }
  await context.close();
});

test("a comma in a number field is the decimal one, typed or pasted, unless it parts thousands", async () => {
  const counted = {
    "44,50": "44.50",
    "0,125": "0.125",
    "1.234,50": "1234.50",
    "1,234": "1234",
    "1,234,567": "1234567",
    "1,234.50": "1234.50",
    "1,2345": "1.2345",
    "1234,567": "1234.567",
    "１，５": "1.5",
  };
  const { page } = await program.openWindow();
  await expect.poll(() => page.evaluate("typeof openProductPackageModal")).toBe("function");
  await page.evaluate("openProductPackageModal()");
  const price = page.locator("#pp-price");
  for (const [text, value] of Object.entries(counted)) {
    await price.fill("");
    await price.pressSequentially(text);
    expect(await price.inputValue()).toBe(value); // the page may go before the field is left
    await price.press("Tab");
    expect(await price.inputValue()).toBe(value);

    await page.locator("#pp-sku").fill(text);
    await page.locator("#pp-sku").press("Control+A");
    await page.locator("#pp-sku").press("Control+X");
    await price.fill("");
    await price.press("Control+V");
    await price.press("Tab");
    expect(await price.inputValue()).toBe(value);
  }

  await price.fill("");
  await price.pressSequentially("44,5");
  expect(await price.inputValue()).toBe("44.5"); // some fields are saved while one types
  await price.press("ArrowUp");
  expect(await price.inputValue()).toBe("44.51");

  await price.fill("");
  await price.pressSequentially("1,234");
  await price.press("ArrowUp");
  expect(await price.inputValue()).toBe("1234.01");

  await price.fill("");
  await price.pressSequentially("1,234");
  await price.press("Backspace");
  expect(await price.inputValue()).toBe("123");

  for (const [key, value] of [
    ["Backspace", "1235"],
    ["Home", "51234"],
    ["Control+A", "5"],
  ] as const) {
    await price.fill("");
    await price.pressSequentially("1,234");
    await price.press(key);
    await price.press("5");
    expect(await price.inputValue()).toBe(value);
  }

  await page.locator("#pp-sku").fill("1.234");
  await page.locator("#pp-sku").press("Control+A");
  await page.locator("#pp-sku").press("Control+X");
  await price.fill("");
  await price.pressSequentially("5,");
  await price.press("Control+A");
  await price.press("Control+V");
  await price.press("Tab");
  expect(await price.inputValue()).toBe("1.234");
});

test("a German browser takes points for what parts thousands, and shows what it has understood", async ({
  skip,
  onTestFinished,
}) => {
  const browser = await openBrowser("de");
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  const isGerman = (await page.evaluate("Intl.NumberFormat().format(0.5)")) === "0,5";
  skip(!isGerman, "This browser has no German: on Debian, that is in chromium-l10n.");

  await page.addInitScript('localStorage.setItem("plivora.privacy-notice.v1", "accepted")');
  await page.goto(program.address());
  await expect.poll(() => page.evaluate("typeof openProductPackageModal")).toBe("function");
  await page.evaluate("openProductPackageModal()");
  const price = page.locator("#pp-price");
  for (const [text, value, shown] of [
    ["1.234,50", "1234.50", "1234,50"],
    ["1.234", "1234", "1234"],
    ["1,234", "1.234", "1,234"],
    ["44.5", "44.5", "44,5"],
    ["1,234,567", "1234567", "1234567"],
  ]) {
    await price.fill("");
    await price.pressSequentially(text!);
    expect(await price.inputValue()).toBe(value);
    await price.press("Control+A");
    expect(await page.evaluate("String(getSelection())")).toBe(shown);
  }
});

test("the wheel scrolls over the price that was just typed, and doesn't count it down", async () => {
  const { page } = await program.openWindow({ height: 300 });
  await expect.poll(() => page.evaluate("typeof openProductPackageModal")).toBe("function");
  await page.evaluate("openProductPackageModal()");
  const price = page.locator("#pp-price");
  await price.click();
  await page.keyboard.type("44.50");
  const topOf = async () => (await price.boundingBox())!.y;
  const top = await topOf();
  await page.mouse.wheel(0, 50);
  await expect.poll(topOf).toBeLessThan(top);
  expect(await price.inputValue()).toBe("44.50");
  const { x, y } = (await price.boundingBox())!;
  await page.mouse.move(x + 5, y + 5);
  for (const digit of "1234567890") await Promise.all([page.mouse.wheel(0, 1), page.keyboard.type(digit)]);
  expect(await price.inputValue()).toBe("44.501234567890");
});
