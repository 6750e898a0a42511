/*
 * Walks through the library, its layers and its panels, mostly by keyboard, and checks after each
 * stretch where the focus is and what is still open or selected. Two assets, Lamp and Vase, are
 * all the tests need. Many steps rely on the state the previous ones left behind, above all on the
 * selected card, so keys can't be reordered or dropped singly.
 */
import { expect, test } from "vitest";
import { runProgram } from "./running-program.ts";

const program = runProgram(async ({ post }) => {
  for (const name of ["Lamp", "Vase"]) await post("/api/models", { name });
});

test("a walk through the library by keyboard: every key does one thing, and the focus is never lost", async () => {
  const { page, problems } = await program.openWindow();
  const changes: string[] = [];
  page.on("request", (request) => request.method() === "POST" && changes.push(request.postData() ?? ""));
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  // With nothing focused, the active element is the body, whose text is that of the whole page and
  // so matches no single name.
  const focused = () => page.evaluate(() => document.activeElement?.ariaLabel || document.activeElement?.textContent);
  const tabTo = async (name: string) => {
    // Looks before it tabs, so an element that already has the focus costs no key. After 80 tabs
    // it gives up, and the check below then tells where the focus ended.
    for (let tabs = 0; tabs < 80 && (await focused()) !== name; tabs++) await press("Tab");
    expect(await focused()).toBe(name);
  };
  const openLayers = () => page.locator('[aria-modal="true"]:visible').count();
  await page.locator(".asset-card").first().waitFor();

  await tabTo("Vase");
  await press("Control+Enter", "t");
  await page.keyboard.type("garden");
  await press("Enter");
  await tabTo("Apply");
  await press("Enter");
  await page.locator(".asset-card", { hasText: "Vase" }).getByText("garden").waitFor();
  // The outer list counts requests: a key handled twice would give two entries of ["garden"]
  // instead of one.
  expect(changes.filter((body) => body.includes("garden")).map((body) => JSON.parse(body).addTags)).toEqual([
    ["garden"],
  ]);
  expect([await openLayers(), await focused()]).toEqual([0, "Vase"]);

  await press("Control+Enter", "?");
  await tabTo("Customize in Settings…");
  await press("Enter");
  await tabTo("Refresh Library: R");
  await press("Enter", "g", "Escape", "g", "Control+p");
  await page.keyboard.type("settings");
  await press("Enter");
  await tabTo("Language");
  // Escape leaves the settings, and Delete then applies to Vase, which is still selected from the
  // start of the walk.
  await press("Escape", "Delete");
  await page.getByRole("dialog", { name: "Move to Trash" }).waitFor();
  await press("Escape");
  expect([await openLayers(), await page.locator(".asset-card.selected").count()]).toEqual([0, 1]);
  const isPanelOpen = () => page.locator("#app-body.rp-open").count();
  // One Escape takes away one thing: the dialog went first, now the panel goes while the card
  // stays selected, and the next one ends the selection.
  await press("Escape"); // the details, which came with the selection
  expect([await isPanelOpen(), await page.locator(".asset-card.selected").count()]).toEqual([0, 1]);
  await press("Escape");
  expect([await page.locator(".asset-card").count(), await page.locator(".selected").count()]).toEqual([2, 0]);

  await tabTo("Lamp");
  await press("Enter");
  await page.locator("#detail-name", { hasText: "Lamp" }).waitFor();
  await press("ArrowLeft");
  await page.locator("#detail-name", { hasText: "Vase" }).waitFor();
  await press("Escape");
  // The focus returns to Vase, the asset shown last, and not to Lamp, from which the details were
  // opened.
  expect([await isPanelOpen(), await focused()]).toEqual([0, "Vase"]);
  expect(problems).toEqual([]);
});

test("what lies on top has the keyboard: the chat closes before the details, and a full-screen panel keeps the focus", async () => {
  const { page, problems } = await program.openWindow();
  const card = page.locator(".asset-card", { hasText: "Lamp" });
  await card.press("Enter");
  await page.locator("#detail-view:focus").waitFor();

  await page.locator("#copilot-btn").press("Enter");
  await page.keyboard.press("Escape");
  await page.locator("#copilot-btn:focus").waitFor();
  expect(await page.locator("#copilot-island").isVisible()).toBe(false);
  expect(await page.locator("#detail-view").isVisible()).toBe(true);

  const fullscreen = page.locator("#fullscreen-detail-btn");
  // The focus is put outside the panel on purpose. A dispatched click, unlike a real one, doesn't
  // move it, so Tab has to be led into the panel.
  await page.locator("#settings-btn").focus();
  await fullscreen.dispatchEvent("click");
  await page.keyboard.press("Tab");
  expect(await page.evaluate(() => document.activeElement?.closest("#right-panel") !== null)).toBe(true);
  await page.keyboard.press("Escape");
  await card.and(page.locator(":focus")).waitFor();
  expect(problems).toEqual([]);
});

test("a full-screen panel covers nothing while several selected assets hide it in a small window", async () => {
  const { page, problems } = await program.openWindow({ width: 700, height: 420 });
  await page.locator(".asset-card", { hasText: "Lamp" }).click();
  await page.locator("#fullscreen-detail-btn").click();
  await page.keyboard.press("Control+A");
  // Playwright clicks only where the element itself would receive the pointer, so a panel lying
  // over the card would make this time out.
  await page.locator(".asset-card", { hasText: "Vase" }).click(); // which leaves the other one selected
  await page.locator("#detail-name", { hasText: "Lamp" }).waitFor();
  expect(problems).toEqual([]);
});
