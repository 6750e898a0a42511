/*
 * Opens one asset in the folder view and checks how files of many kinds are pictured, previewed
 * and edited. Each test gets a new window, but the program is started for the whole file, so edits
 * are checked on disk through `contentOf`. The server watches for changes by others: tests write
 * to a file directly and expect the page's next save to be refused.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { utils, write } from "@e965/xlsx";
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { MODEL_FILES } from "../testing/model-files.ts";
import { png, threeMf } from "../testing/samples.ts";
import { runProgram } from "./running-program.ts";

const FILES: Readonly<Record<string, Buffer | string>> = {
  "box.stl": MODEL_FILES.stl!(),
  "box.glb": MODEL_FILES.glb!(),
  "parts.3mf": threeMf(),
  "photo.png": png(40, 30),
  "page.pdf": pdf(),
  "sheets.xlsx": workbook({ First: [["one"]], Second: [["two"], ["07"]] }),
  "prices.csv": 'Part;Price\r\n007;"1,50"\r\nScrew;0,05\r\n',
  "note.txt": "one\r\ntwo\r\n",
  "list.csv": "bolt\nnut",
  "plan.txt": "one",
  "gbk.txt": Buffer.from([0xd6, 0xd0, 0xce, 0xc4]),
};

const program = runProgram(({ addAsset }) => addAsset("Box", FILES));
let page: Page;
let problems: string[];
beforeEach(async () => {
  ({ page, problems } = await program.openWindow());
  await page.locator(".asset-card").dblclick();
});

/**
 * Asks for the class as well, since other buttons may bear a file's name.
 */
const card = (name: string) => page.getByRole("button", { name }).and(page.locator(".file-card"));
const preview = () => page.locator("#fdv-preview");

test("the files of an asset are pictured, marked, and left again with the keyboard", async () => {
  for (const name of ["box.stl", "parts.3mf", "photo.png"]) await card(name).locator("img").waitFor();
  await card("box.stl").click({ modifiers: ["Control"] });
  await card("box.glb").press("Control+Enter");
  expect(await page.locator("#fg-sel-count").textContent()).toBe("2 selected");
  // Marking with Control must not open a file.
  expect(await preview().isVisible()).toBe(false);
  await page.getByRole("button", { name: "Select All" }).click();
  await page.getByRole("button", { name: "Deselect All" }).click();
  expect(await page.locator("#fg-sel-count").isVisible()).toBe(false);
  await page.getByRole("button", { name: "Back" }).press("Enter");
  // The focus returns to the card of the asset that was left, which is named "Box".
  expect(await page.evaluate(() => document.activeElement?.getAttribute("aria-label"))).toBe("Box");
  expect(problems).toEqual([]);
});

test("a model is shown with its size; of two files in a row only the second one", async () => {
  // Nothing waits for the first model, so its loading may end after the second click; it must not
  // replace the box.
  await card("parts.3mf").click();
  await card("box.stl").click();
  await page.getByText("10.0 × 20.0 × 30.0 mm").waitFor();
  await card("box.glb").click();
  await page.getByText("10.0 × 30.0 × 20.0 mm").waitFor(); // here the second axis points up
  expect(await preview().locator("canvas").count()).toBe(2);
  await card("photo.png").click();
  // Leaving a model must take its canvases along.
  expect(await preview().locator("canvas").count()).toBe(0);
  expect(problems.filter((problem) => !problem.includes("missing.png"))).toEqual([]); // a texture of the GLB file
});

test("documents are read, and edited without changing anything else in them", async () => {
  await card("page.pdf").click();
  await preview().locator(".pdf-page canvas").waitFor();
  await card("sheets.xlsx").click();
  await preview().getByRole("button", { name: "Second" }).click();
  // "07" must stay text and not turn into the number 7.
  expect(await preview().locator("tr").allTextContents()).toEqual(["two", "07"]);
  await card("gbk.txt").click();
  await preview().getByText("中文").waitFor();
  // The file isn't UTF-8: it can be read, but isn't offered for editing.
  expect(await preview().getByRole("button", { name: "Edit" }).count()).toBe(0);

  await card("prices.csv").click();
  await preview().getByRole("button", { name: "Edit" }).press("Enter");
  // Each Enter goes one row down: from "Part" to "007", then to "Screw", whose text is replaced.
  // The new text contains the separator, so it alone gains quotes; the CRLF line ends, the zeros
  // of 007 and the quotes around 1,50 stay as they were.
  await page.keyboard.press("Enter");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Control+A");
  await page.keyboard.type("M3; long");
  await save();
  expect(contentOf("prices.csv")).toBe('Part;Price\r\n007;"1,50"\r\n"M3; long";0,05\r\n');
  await card("note.txt").click();
  await preview().getByRole("button", { name: "Edit" }).click();
  await page.keyboard.press("Control+End");
  await page.keyboard.type("three");
  await save();
  expect(contentOf("note.txt")).toBe("one\r\ntwo\r\nthree");
  expect(problems).toEqual([]);
});

test("a table can be saved again and again, but not over what another program has saved", async () => {
  await card("list.csv").click();
  // The empty text comes first: the file becomes "bolt" and a line end, and its last row must
  // survive to take "nut". The second save also shows that the page's own first save isn't
  // mistaken for another program's.
  for (const text of ["", "nut"]) {
    await editLastCell(text);
    await save();
    expect(contentOf("list.csv")).toBe(`bolt\n${text}`);
  }
  writeFileSync(pathOf("list.csv"), "bolt\nnut\ngear");
  // The page still shows two rows, so this changes "nut", not "gear".
  await editLastCell("washer");
  await preview().getByRole("button", { name: "Save" }).click();
  await page.getByText("another program has changed this file").waitFor();
  expect(contentOf("list.csv")).toBe("bolt\nnut\ngear");
  // The refused save leaves the typed text in the table.
  expect(await preview().locator("tr").allTextContents()).toEqual(["bolt", "washer"]);

  // After a refusal, leaving the file and coming back shows what is on disk; the last row is then
  // "gear", and saving works again.
  await card("note.txt").click();
  await card("list.csv").click();
  await preview().getByText("gear").waitFor();
  await editLastCell("washer");
  await save();
  expect(contentOf("list.csv")).toBe("bolt\nnut\nwasher");
});

test("what was typed comes back with its file, wherever that is opened, and is saved over nothing new", async () => {
  await card("list.csv").click();
  await editLastCell("spring");
  await card("plan.txt").click();
  await preview().getByRole("button", { name: "Edit" }).click();
  await preview().getByRole("textbox").fill("one, two");
  await card("list.csv").click();
  // No second press of "Edit" is needed: the unsaved text comes back with its editor open.
  await save();
  // Only the end is compared, so it doesn't matter how many rows the previous test left.
  expect(contentOf("list.csv")).toMatch(/\nspring$/);

  await page.getByRole("button", { name: "Back" }).click();
  await page.locator(".asset-card").click();
  await page.getByRole("tab", { name: "Files" }).click();
  const file = page.locator("#file-list").getByText("plan.txt");
  const viewer = page.locator("#viewer-img-preview");
  // The file changes while the typed text waits. The text is still offered in the other view, but
  // it belongs to the old contents, so its save must be refused.
  writeFileSync(pathOf("plan.txt"), "three");
  await file.click();
  expect(await viewer.getByRole("textbox").inputValue()).toBe("one, two");
  await viewer.getByRole("button", { name: "Save" }).click();
  await page.getByText("another program has changed this file").waitFor();
  expect(contentOf("plan.txt")).toBe("three");
  await file.click();
  await viewer.getByText("three").waitFor();
});

/**
 * Fits tables with one column only, because `fill` demands exactly one matching cell.
 */
async function editLastCell(text: string): Promise<void> {
  await preview().getByRole("button", { name: "Edit" }).click();
  await preview().locator("tr").last().locator("td").fill(text);
}

/**
 * "Edit" returns when the save is done, so the file can be read right afterwards. A save that
 * should be refused must press the button itself, or this would wait in vain.
 */
async function save(): Promise<void> {
  await preview().getByRole("button", { name: "Save" }).click();
  await preview().getByRole("button", { name: "Edit" }).waitFor();
}

/**
 * Finds the stored file by the end of its name and takes the first match, so no name in FILES may
 * be the end of another. An unknown name makes `join` throw.
 */
function pathOf(name: string): string {
  const folder = program.downloadsFolder();
  return join(folder, readdirSync(folder).find((file) => file.endsWith(name))!);
}

const contentOf = (name: string) => readFileSync(pathOf(name), "utf8");

/** A page whose font the reader has to bring along. */
function pdf(): string {
  // The 34 in object 4 is the length of the line from BT to ET; whoever changes that text must
  // change the number, too.
  return `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 200 100] /Contents 4 0 R /Resources <</Font <</F 5 0 R>>>>>> endobj
4 0 obj <</Length 34>> stream
BT /F 24 Tf 10 40 Td (Hello) Tj ET
endstream endobj
5 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>> endobj
trailer <</Root 1 0 R>>`;
}

/**
 * The cells are given as strings, which the library stores as text, so "07" keeps its zero.
 */
function workbook(sheets: Record<string, string[][]>): Buffer {
  const book = utils.book_new();
  for (const [name, rows] of Object.entries(sheets)) utils.book_append_sheet(book, utils.aoa_to_sheet(rows), name);
  return write(book, { type: "buffer", bookType: "xlsx" });
}
