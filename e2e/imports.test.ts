/*
 * Brings assets in through the program's page in four ways (a folder by its path, an Eagle
 * library, picked files, a product package) and waits for what the library then shows. The tests
 * share one program and one temporary folder, `source`, which is filled with the lamp projects as
 * the program is set up and removed at the end. The first test counts exactly those projects, so
 * the Eagle library may go into the same folder only after it. Every test ends by expecting
 * `problems` to be empty, which therefore covers its whole course.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { putFile } from "../testing/folders.ts";
import { packProduct } from "../testing/product-package.ts";
import { binaryStl, png, tetrahedron } from "../testing/samples.ts";
import { untilTold } from "./notice.ts";
import { runProgram } from "./running-program.ts";

const PROJECTS = 40;
const source = mkdtempSync(join(tmpdir(), "models-"));

const program = runProgram(async () => {
  // The number names the folder and also sizes the model: "Lamp 1" gets `tetrahedron(1)`, "Lamp
  // 40" gets `tetrahedron(40)`.
  for (let size = 1; size <= PROJECTS; size++) {
    putFile(join(source, `Lamp ${size}`, "lamp.stl"), binaryStl(tetrahedron(size)));
  }
});
// The folder isn't empty, which `recursive` allows for. Without `force`, a folder that is already
// gone makes this throw.
afterAll(() => rmSync(source, { recursive: true }));

test("a folder comes in by its path, though the page is loaded anew meanwhile, and can be taken back", async () => {
  const { page, problems } = await program.openWindow();
  await page.getByRole("button", { name: "Import a 3D model folder" }).click();
  await page.keyboard.type(source);
  await page.getByRole("button", { name: "Review Import" }).click();
  // Enter goes to whatever the page shows at that moment, so the preview with its count has to be
  // there first.
  await page.getByText(`${PROJECTS} items will be created as new assets.`).waitFor();
  await page.keyboard.press("Enter");
  // Either text will do, as the import may be through before this looks.
  await page.locator("#import-progress", { hasText: /Importing|Import results/ }).waitFor();
  // Whatever the page held in memory is gone after this, so the summary below has to be built up
  // again by a fresh page.
  await page.reload();
  await page.locator("#import-dock-summary", { hasText: "Latest import result" }).waitFor();
  await expect.poll(() => page.textContent("#library-result-count")).toBe(`${PROJECTS} results`);

  await page.getByRole("button", { name: "Add", exact: true }).press("Enter");
  await page.getByRole("menuitem", { name: "Import History" }).press("Enter");
  await page.getByRole("button", { name: "View", exact: true }).click();
  await page.getByRole("button", { name: "Undo Added Assets" }).click();
  // By now two buttons can bear this name, the one just clicked and the one that confirms.
  // Playwright refuses to click when a locator matches several elements, hence the limit to the
  // dialog.
  await page.locator("#dlg-box").getByRole("button", { name: "Undo Added Assets" }).click();
  await untilTold(page, `Undid ${PROJECTS} added assets`);
  await expect.poll(() => page.textContent("#library-result-count")).toBe("0 results");
  expect(problems).toEqual([]);
});

test("an Eagle library moves in without its damaged items", async () => {
  const library = join(source, "Refs.library");
  for (const name of ["Cat", "Dog"]) {
    const folder = join(library, "images", `${name}.info`);
    putFile(
      join(folder, "metadata.json"),
      JSON.stringify({ id: name, name: `${name} study`, ext: "png", tags: ["pet"] }),
    );
    putFile(join(folder, `${name} study.png`), png());
  }
  // A lone brace is no complete JSON, so this item can't be parsed, while Cat and Dog beside it
  // are whole.
  putFile(join(library, "images", "Bad.info", "metadata.json"), "{");
  const { page, problems } = await program.openWindow();
  await page.getByRole("button", { name: "Add", exact: true }).click();
  await page.getByRole("menuitem", { name: "Migrate Eagle Library" }).click();
  await page.getByRole("button", { name: "Choose a copy" }).click();
  await page.getByLabel("Folder path").fill(library);
  await page.getByRole("button", { name: "Review Import" }).click();
  await page.getByText("Damaged items stay out.").waitFor();
  await page.getByRole("button", { name: "Import Now" }).click();
  await page.getByText("Eagle item 1: Eagle item metadata is invalid.").waitFor();
  await page.locator(".asset-card", { hasText: "Cat study" }).waitFor();
  expect(problems).toEqual([]);
});

test("chosen files become one asset under the name that is given", async () => {
  const { page, problems } = await program.openWindow();
  await page.getByRole("button", { name: "Add", exact: true }).click();
  // The wait begins before the click that opens the picker, or the event could pass unheard. It
  // isn't awaited here, because nothing would then get to the click.
  const picker = page.waitForEvent("filechooser");
  await page.getByRole("menuitem", { name: "Import Files" }).click();
  // The index serves as size: part.stl gets 70 and lid.stl 71, which keeps both apart from the
  // lamps' 1 to 40.
  const files = ["part.stl", "lid.stl"].map((name, size) => ({ name, buffer: binaryStl(tetrahedron(size + 70)) }));
  await (await picker).setFiles(files.map((file) => ({ ...file, mimeType: "" })));
  await page.getByPlaceholder("Asset name").fill("Box with lid");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Import Now" }).click();
  await page.locator(".asset-card", { hasText: "Box with lid" }).waitFor();
  expect(await page.locator("#modal-box").isVisible()).toBe(false);
  expect(problems).toEqual([]);
});

test("a product's package becomes that product, and stays it when its model has been analyzed", async () => {
  const { page, problems } = await program.openWindow();
  const files = { "assets/raw/lamp.stl": binaryStl(), "assets/images/lamp.png": png() };
  const pack = packProduct({ files, product: { title: "Desk lamp", sku: "L-1" }, manifest: {} });
  await page.getByRole("button", { name: "Add", exact: true }).click();
  const picker = page.waitForEvent("filechooser");
  await page.getByRole("menuitem", { name: "Import ProductPack" }).click();
  await (await picker).setFiles([{ name: "lamp.productpack", buffer: pack, mimeType: "" }]);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Import Now" }).click();
  await page.locator(".asset-card", { hasText: "Desk lamp" }).waitFor();

  // Asks the server itself, not the page. `models[0]` is undefined while nothing matches, so the
  // card is awaited before the first call.
  const readProduct = async () => {
    const { models } = await (await fetch(`${program.address()}/api/models?q=Desk`)).json();
    return models[0];
  };
  // Analysis runs on after the import, so this looks again and again for up to 300,000 ms, which
  // is five minutes.
  await expect.poll(async () => (await readProduct()).analysisStatus, { timeout: 300_000 }).toBe("done");
  // Read afresh, since type and SKU have to hold after the analysis and not just before it.
  expect(await readProduct()).toMatchObject({ assetType: "product", properties: { sku: "L-1" } });
  expect(problems).toEqual([]);
});
