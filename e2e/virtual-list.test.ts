/*
 * Checks the virtual list in a real browser, since it depends on layout, scrolling and focus. The
 * list module is bundled once into a script, and each test gets a new page with that script and
 * 50,000 items. Tests change the list by sending script texts through `run`, which waits some
 * frames, and then read with `look` what is visible.
 */
import type { Browser, Page } from "playwright-core";
import { build } from "vite";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openBrowser } from "./browser.ts";

const LENGTH = 50_000;
/**
 * At 1000px the grid fits five columns, as five of 180 with four gaps of 14 take 956. At 600px it
 * fits three, which take 568. Grid cells are square, while rows have a fixed height, so switching
 * changes both the items per line and the line height.
 */
const STYLES = `
  #scroller { width: 1000px; height: 700px; overflow-y: auto; }
  #root { display: grid; grid-template-columns: repeat(auto-fill, minmax(180px, 1fr)); gap: 14px; }
  #root.rows { display: block; }
  #root button { display: block; width: 100%; aspect-ratio: 1; }
  #root.rows button { height: 72px; }`;

let browser: Browser;
let page: Page;
let script: string;

beforeAll(async () => {
  // The iife format puts the exports on a global named `lists`, which is how the script texts
  // reach them.
  const lib = { entry: "src/shell/lists/virtual-list.ts", name: "lists", formats: ["iife" as const] };
  const bundles = await build({ configFile: false, logLevel: "error", build: { write: false, lib } });
  // A library build answers with an array, one entry for each format. With `write: false` the code
  // stays in memory.
  const [bundle] = Array.isArray(bundles) ? bundles : [];
  script = bundle!.output[0].code;
  browser = await openBrowser();
}, 300_000);
// The browser is missing if the build failed before it was opened.
afterAll(() => browser?.close());

beforeEach(async () => {
  page = await browser.newPage();
  // Browsers offer elements with an id as global variables, so `root` and `scroller` in the script
  // texts are these two.
  await page.setContent(`<style>${STYLES}</style><div id="scroller"><div id="root"></div></div>`);
  await page.addScriptTag({ content: script });
  // As a text, since it names what only this page has.
  await page.evaluate(`
    items = Array.from({ length: ${LENGTH} }, (_, index) => ({ id: String(index), name: "Asset " + index }));
    nearEnd = 0;
    options = {
      root, scroller, keyOf: (item) => item.id, onNearEnd: () => nearEnd++,
      draw: (item) => Object.assign(document.createElement("button"), { id: "item-" + item.id, textContent: item.name }),
    };
    list = lists.createVirtualList(options);
    list.show(items);`);
});

/** The names of the first and the last item that can be seen, and how many elements there are. */
const look = () =>
  page.evaluate(() => {
    const frame = document.getElementById("scroller")!.getBoundingClientRect();
    const drawn = [...document.getElementById("root")!.children];
    const seen = drawn.filter((element) => {
      // An element must reach more than one pixel into the frame, so that rounding at the edges
      // doesn't count a neighbour as seen.
      const { top, bottom } = element.getBoundingClientRect();
      return bottom > frame.top + 1 && top < frame.bottom - 1;
    });
    return { first: seen[0]?.textContent, last: seen.at(-1)?.textContent, count: drawn.length };
  });

/** Lets scroll events, size observers and the frames after them run. */
async function run(code: string): Promise<void> {
  await page.evaluate(code);
  await page.evaluate(async () => {
    // One frame isn't enough: a scroll event or a size observer may cause drawing, which in turn
    // changes sizes again.
    for (let frames = 0; frames < 6; frames++) await new Promise(requestAnimationFrame);
  });
}

test("only what can be seen exists, at both ends and wherever the reader jumps", async () => {
  expect((await look()).first).toBe("Asset 0");
  expect(await page.evaluate("nearEnd")).toBe(0);
  // The browser limits this to the largest possible position, the end of the list.
  await run("scroller.scrollTop = 1e9");
  const end = await look();
  expect(end.last).toBe(`Asset ${LENGTH - 1}`);
  // Five columns of squares about 186 high fill the 700px with some 25 items, so the limit leaves
  // room for spare ones outside the view.
  expect(end.count).toBeLessThan(100);
  expect(await page.evaluate("nearEnd")).toBeGreaterThan(0);
  await run("list.reveal('25000')");
  expect(await page.locator("#item-25000").isVisible()).toBe(true);
});

test("a changed list keeps scroll position and focus, and draws only what changed", async () => {
  await run("scroller.scrollTop = 100000");
  const before = await look();
  // Six further is the next line in a grid of five, away from a first line that may be cut off. If
  // "Asset 2500" comes first, this is 2506.
  const number = Number(before.first?.slice("Asset ".length)) + 6;
  await page.locator(`#item-${number}`).focus();
  // All items become new objects, but one alone has a new name. The neighbour's element must
  // survive this, so a new object with the same content is no reason to replace it.
  await run(`
    neighbour = document.getElementById("item-${number + 1}");
    items = items.map((item) => ({ ...item }));
    items[${number}].name = "Renamed";
    list.show(items)`);
  expect(await page.evaluate("document.activeElement.textContent")).toBe("Renamed");
  expect(await page.evaluate("neighbour.isConnected")).toBe(true);
  expect(await look()).toEqual(before);
  // The focused item disappears, and the focus has to pass to the one after it.
  await run(`list.show(items.toSpliced(${number}, 1))`);
  expect(await page.evaluate("document.activeElement === neighbour")).toBe(true);
});

test("the reader keeps their place, and the focus theirs, when the columns change", async () => {
  await run("scroller.scrollTop = 100000");
  const { first } = await look();
  // Without `exact`, "Asset 250" would also find "Asset 2500".
  await page.getByText(first!, { exact: true }).focus();
  await run("scroller.style.width = '600px'");
  const narrow = await look();
  await run("root.className = 'rows'");
  const rows = await look();
  const numberOf = (name?: string | null) => Number(name?.slice("Asset ".length));
  // With another number of columns the item may stand in the middle of its line, so the first
  // visible number can differ a little.
  expect(Math.abs(numberOf(narrow.first) - numberOf(first))).toBeLessThan(5);
  expect(Math.abs(numberOf(rows.first) - numberOf(first))).toBeLessThan(5);
  expect(await page.evaluate("document.activeElement.textContent")).toBe(first);
});

test("in a list that has just come into view, an item far down is found at once", async () => {
  // The old list is stopped first, as the new one takes over the same root. It's created while the
  // scroller is hidden and has no size to measure.
  await run("scroller.hidden = true; list.stop(); list = lists.createVirtualList(options); list.show(items)");
  // Both steps run in one script without a frame between them, so no observer can report the new
  // size before `reveal` needs it.
  const found = await page.evaluate("scroller.hidden = false; list.reveal('40000')?.textContent");
  expect(found).toBe("Asset 40000");
});
