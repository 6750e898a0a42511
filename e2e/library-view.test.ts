/*
 * Tries the grid with more assets than it shows at once: scrolling, double clicks, focus and
 * dragging. Assets are posted one after the other and the newest comes first, so Asset 520 leads
 * the list and Asset 1 ends it. Positions and names in the tests follow from that order. Each test
 * gets a new window and begins once a first card is there.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { untilTold } from "./notice.ts";
import { runProgram } from "./running-program.ts";

const ASSETS = 520;

const program = runProgram(async ({ post }) => {
  for (let number = 1; number <= ASSETS; number++) await post("/api/models", { name: `Asset ${number}` });
  await post("/api/collections", { name: "Workshop" });
});
let page: Page;
let problems: string[];
beforeEach(async () => {
  ({ page, problems } = await program.openWindow());
  await page.locator(".asset-card").first().waitFor();
});

/**
 * The exact name matters, since "Asset 1" is also the beginning of "Asset 10" and "Asset 100". The
 * second condition leaves out other buttons of the same name.
 */
const card = (name: string) => page.getByRole("button", { name, exact: true }).and(page.locator(".asset-card"));
const names = () => page.locator(".asset-card .name").allTextContents();
const scrollTo = (px: number) => page.locator("#library-scroll-region").evaluate((it, top) => it.scrollTo(0, top), px);
const scrolledPx = () => page.locator("#library-scroll-region").evaluate((it) => it.scrollTop);

test("the end of the list brings the rest, and a refresh takes the reader nowhere", async () => {
  const namesAtTheEnd = async () => {
    // Far beyond the end, where the browser stops at the last possible position. The poll repeats
    // it, because every batch that arrives moves the end further down.
    await scrollTo(1e6);
    return names();
  };
  await expect.poll(namesAtTheEnd).toContain("Asset 1");
  await card("Asset 1").focus();
  const before = await scrolledPx();
  const answer = page.waitForResponse(/api\/models\?/);
  await page.evaluate(() => window.dispatchEvent(new Event("qv:refresh-library")));
  await answer;
  // Leaves the page time to draw the answer. Without it the position could be compared before
  // anything had a chance to shift.
  await page.waitForTimeout(100);
  expect(await scrolledPx()).toBe(before);
  expect(await page.evaluate(() => document.activeElement?.getAttribute("aria-label"))).toBe("Asset 1");

  await page.locator("#sort-select").selectOption("addedAt_asc");
  await expect.poll(async () => (await names())[0]).toBe("Asset 1");
  expect(await scrolledPx()).toBe(0);
  expect(problems).toEqual([]);
});

test("both halves of a double click belong to one card, though the first one moves the cards", async () => {
  // The second half lands on a neighbour, and then on the panel.
  for (const name of ["Asset 513", "Asset 515"]) {
    // Measured before the first click, because that click opens the panel and moves the cards.
    // Both halves are then made at this same point.
    const { x, y, width } = (await card(name).boundingBox())!;
    await page.mouse.move(x + width / 2, y + 20);
    await click(1);
    await page.locator("#detail-name", { hasText: name }).waitFor();
    // The count of 2 marks this as the second half of a double click, whatever time the wait in
    // between took.
    await click(2);
    await page.locator("#fg-title", { hasText: name }).waitFor();
    expect(await page.locator("#right-panel").isVisible()).toBe(false);
    await page.getByRole("button", { name: "Back" }).click();
  }
  expect(problems).toEqual([]);

  async function click(clickCount: number) {
    await page.mouse.down({ clickCount });
    await page.mouse.up({ clickCount });
  }
});

test("a card that is pulled away right after its click doesn't open its folder view", async () => {
  const { x, y, width } = (await card("Asset 520").boundingBox())!;
  const press = async (clickCount: number, movedPx: number) => {
    await page.mouse.move(x + width / 2, y + 20);
    await page.mouse.down({ clickCount });
    await page.mouse.move(x + width / 2 + movedPx, y + 20);
    await page.mouse.up({ clickCount });
  };
  await press(1, 0);
  await page.locator("#detail-name", { hasText: "Asset 520" }).waitFor();
  // Moved by 8 px between press and release, the second half no longer opens the folder view. With
  // 4 px, further down, it still does, as a hand is never quite still.
  await press(2, 8);
  expect(await page.locator("#fg-title").isVisible()).toBe(false);
  await press(1, 0);
  await press(2, 4);
  await page.locator("#fg-title", { hasText: "Asset 520" }).waitFor();
  expect(problems).toEqual([]);
});

test("by keyboard, a card far down leads into its details and gets the focus back", async () => {
  await scrollTo(12_000);
  await expect.poll(names).not.toContain("Asset 520"); // the cards follow a moment later
  // The thirtieth from the end of the cards now in the page, not of the whole library. Fewer than
  // 30 cards would give undefined.
  const name = (await names()).at(-30)!;
  await card(name).focus();
  await page.keyboard.press("Enter");
  await page.locator("#detail-view:focus").waitFor();
  await page.keyboard.press("Tab");
  expect(await page.evaluate(() => document.activeElement?.closest("#right-panel") !== null)).toBe(true);
  await page.keyboard.press("Escape");
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute("aria-label"))).toBe(name);
  expect(problems).toEqual([]);
});

test("cards are dragged into projects, into the trash, and into an order of one's own", async () => {
  await card("Asset 519").dragTo(page.getByRole("button", { name: "Workshop" }));
  await untilTold(page, 'Moved into "Workshop"');
  await card("Asset 520").dragTo(page.locator('.sb-item[data-key="trash"]'));
  // Asset 520 has left the list and 519 leads it, still shown here though it was moved into a
  // project.
  await expect.poll(async () => (await names())[0]).toBe("Asset 519");

  await page.locator("#sort-select").selectOption("order_asc");
  await expect.poll(async () => (await names()).slice(0, 3)).toEqual(["Asset 519", "Asset 518", "Asset 517"]);
  // The dragged card takes the place before its target: 519, 518, 517 becomes 517, 519, 518.
  await card("Asset 517").dragTo(card("Asset 519"));
  await expect.poll(async () => (await names()).slice(0, 3)).toEqual(["Asset 517", "Asset 519", "Asset 518"]);
  // Each press moves it one place on: 519, 517, 518 and then 519, 518, 517, the order before the
  // drag.
  for (const _ of [1, 2]) await card("Asset 517").press("Alt+ArrowRight");
  await expect.poll(async () => (await names()).slice(0, 3)).toEqual(["Asset 519", "Asset 518", "Asset 517"]);

  await page.locator('.sb-item[data-key="trash"]').click();
  await page.getByRole("button", { name: "Restore" }).press("Enter");
  // Asset 520 was alone in the trash, so restoring it leaves this view empty.
  await page.getByText("No matching assets").waitFor();
  expect(problems).toEqual([]);
});
