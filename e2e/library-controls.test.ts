/*
 * Selects, moves and filters three assets, by keys alone in the first two tests and with a tick
 * interrupted by a refresh in the third. Each asset is tagged with its own name, so filtering by
 * one tag leaves one card, and whether Lamp's card is in the page tells if a filter is in force.
 * `page` and `problems` are replaced by a new window before each test, and the helpers read `page`
 * when they are called.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { runProgram } from "./running-program.ts";

const program = runProgram(async ({ post }) => {
  for (const name of ["Lamp", "Vase", "Moon"]) await post("/api/models", { name, tags: [name] });
  await post("/api/collections", { name: "Workshop" });
});
let page: Page;
let problems: string[];
beforeEach(async () => {
  // The parentheses are needed, as a line that starts with a brace would be read as a block.
  ({ page, problems } = await program.openWindow());
  await card("Lamp").waitFor();
});

const card = (name: string) => page.locator(`.asset-card[aria-label="${name}"]`);
const focused = () => page.evaluate(() => document.activeElement?.ariaLabel || document.activeElement?.textContent);
async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

test("assets are selected and moved with the keyboard alone, and the grid stays where it is", async () => {
  const place = await card("Moon").boundingBox();
  await card("Moon").press("Control+Enter");
  await card("Lamp").focus();
  await press("Shift+F10", "ArrowDown", "Space");
  // Two are selected: Moon by Control+Enter, Lamp through its menu. The focus is back on Lamp, so
  // the next Shift+F10 opens the same menu again.
  expect([await page.locator("#batch-count").textContent(), await focused()]).toEqual(["2 models selected", "Lamp"]);
  expect(await card("Moon").boundingBox()).toMatchObject({ x: place?.x, y: place?.y });

  await press("Shift+F10", "ArrowDown", "ArrowDown", "Enter");
  expect(await focused()).toBe("Workshop");
  await press("Enter");
  await page.locator("#batch-bar").waitFor({ state: "hidden" });
  await page.locator(".sb-item", { hasText: "Workshop" }).press("Enter");
  await page.getByText("2 results").waitFor();
  expect(problems).toEqual([]);
});

test("filters are added, set and taken away with the keyboard alone", async () => {
  await page.locator("#library-more-fields-btn").focus();
  await press("Enter", "Enter"); // the tags, which come first
  await press("ArrowDown", "Space");
  await card("Lamp").waitFor({ state: "detached" });
  // `:focus-visible` asks for more than focus: the browser must also regard it as one to be shown.
  expect(await page.evaluate(() => document.activeElement?.matches(":focus-visible[data-value=moon]"))).toBe(true);
  await press("Escape");
  expect(await focused()).toBe("Tags, 1 selected");

  await page.getByRole("button", { name: "Remove condition: Tags: #moon" }).press("Enter");
  await card("Lamp").waitFor();
  await press("Control+k");
  await page.keyboard.type("vase");
  await card("Lamp").waitFor({ state: "detached" });
  await press("Escape");
  await card("Lamp").waitFor();
  expect(problems).toEqual([]);
});

test("a tick counts though the library answers between press and release, of the button or of the key", async () => {
  const refresh = async () => {
    // Listens before the event is sent, as the answer might otherwise arrive unnoticed.
    const answer = page.waitForResponse(/api\/models\?/);
    await page.evaluate(() => window.dispatchEvent(new Event("qv:refresh-library")));
    await answer;
    await page.waitForTimeout(100); // for what the page does with it
  };
  await page.locator("#library-more-fields-btn").click();
  await page.getByRole("menuitemcheckbox", { name: "Tags" }).click();
  const moon = page.locator("#library-filter-popover label", { hasText: "moon" });
  await moon.hover();
  await page.mouse.down();
  // A browser sends a click only if press and release meet the same element or a common parent, so
  // replacing the row in between would lose the tick.
  await refresh();
  await page.mouse.up();
  await card("Lamp").waitFor({ state: "detached" });
  await moon.locator("input").focus();
  // A checkbox changes when Space is released, which leaves room for the refresh. This second tick
  // undoes the first, so Lamp returns.
  await page.keyboard.down("Space");
  await refresh();
  await page.keyboard.up("Space");
  await card("Lamp").waitFor();
  expect(problems).toEqual([]);
});
