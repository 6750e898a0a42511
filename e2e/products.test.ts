/*
 * Works through the product editor in one or more windows of the running program and compares what
 * the windows show with the record the server keeps. Tests set up a product over the API with
 * `createProduct`, open it with `openProduct`, change it through the page, wait for a notice, and
 * read the result back with `readProduct`. Two windows on one product stand for two editors, which
 * brings out stale saves and live updates. One program and library serve all the tests, so each
 * product has a title of its own.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { untilTold } from "./notice.ts";
import { runProgram } from "./running-program.ts";

/** A picture of one pixel; what follows its end makes it another one. */
const picture = (name: string) =>
  Buffer.concat([
    Buffer.from(
      "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
      "base64",
    ),
    Buffer.from(name),
  ]);

/**
 * These assets are added once, before the first test. The last test relies on `front.png` being in
 * the library already.
 */
const program = runProgram(async ({ addAsset }) => {
  await addAsset("Lamp", { "lamp.stl": "solid lamp" });
  await addAsset("Front", { "front.png": picture("front") });
  await addAsset("Back", { "back.png": picture("back") });
});

/**
 * Makes the product through the agent's tool endpoint, so a test can start with any metadata
 * without filling in forms. The id lies under `result.assetId` here, not in the `id` that `post`
 * promises, hence the detour over `unknown`.
 */
async function createProduct(title: string, metadata: object = {}): Promise<string> {
  const answer: unknown = await program.post("/api/agent/tools/asset.product.create_package", { title, metadata });
  return (answer as { result: { assetId: string } }).result.assetId;
}

// biome-ignore lint/suspicious/noExplicitAny: the record is checked by its values
async function readProduct(id: string): Promise<any> {
  // Asks the server and not a window, so a value that is merely displayed can't pass for a saved
  // one.
  const answer = await fetch(`${program.address()}/api/models/${id}`);
  return ((await answer.json()) as { properties: unknown }).properties;
}

const field = (page: Page, name: string) => page.getByRole("textbox", { name });
/**
 * Resolves when the click is done, not when the save is. Callers have to wait for the notice or
 * poll before they read the record.
 */
const save = (page: Page, what: string) => page.getByRole("button", { name: `Save ${what}` }).click();

async function openProduct(title: string, tab: string) {
  const { page, problems } = await program.openWindow();
  await page.locator(".asset-card", { hasText: title }).click();
  await page.getByRole("tab", { name: tab }).click();
  return { page, problems };
}

test("a model and two pictures become a product with fields, roles and variants", async () => {
  const { page, problems } = await program.openWindow();
  for (const name of ["Lamp", "Front", "Back"]) {
    // With Control held, the clicks add up to a selection of three; a plain click, as in
    // `openProduct`, opens the asset.
    await page.locator(".asset-card", { hasText: name }).click({ modifiers: ["Control"] });
  }
  await page.getByRole("button", { name: "Product Package" }).click();
  await page.getByLabel("Product Title").fill("Moon lamp");
  await page.getByRole("button", { name: "Create Product Package" }).click();
  const card = page.locator("#_qv-product-card");
  await card.getByText("Images 2").waitFor();

  await page.getByRole("tab", { name: "Assets" }).click();
  await page.getByLabel("back.png").last().selectOption({ label: "White-background image" });
  await save(page, "image roles");
  await untilTold(page, "Image roles saved");
  await page.getByRole("tab", { name: "Product data" }).click();
  await field(page, "Brand").fill("Moonworks");
  await save(page, "fields");
  await untilTold(page, "Product fields saved");
  await page.getByRole("button", { name: "Add variant" }).click();
  // Typed into whatever has the focus, so this also checks that "Add variant" puts the cursor into
  // the new title.
  await page.keyboard.type("Small");
  await page.locator("[data-variant-field=price]").click();
  // A decimal comma is accepted: "44,50" has to arrive as the number 44.5.
  await page.keyboard.type("44,50");
  await save(page, "variants");
  await untilTold(page, "Variants saved");

  const product = await readProduct((await card.getAttribute("data-asset-id"))!);
  expect(product).toMatchObject({
    title: "Moon lamp",
    brand: "Moonworks",
    variants: [{ title: "Small", price: 44.5 }],
  });
  // Only the back picture was given a role by hand. The front one, first in order, has to be the
  // main image without that.
  expect(product.media.map(({ name, role }: { name: string; role: string }) => `${name} ${role}`)).toEqual([
    "front.png main_image",
    "back.png white_background",
  ]);
  expect(problems).toEqual([]);
});

test("of 10,000 variants one is removed, and the window that hasn't seen that can't bring it back", async () => {
  const variants = Array.from({ length: 10_000 }, (_, index) => ({ title: `Size ${index}`, sku: `S${index}` }));
  const id = await createProduct("Ring", { variants });
  const { page, problems } = await openProduct("Ring", "Product data");
  // Opened before the removal, so this window starts from the record with all 10,000 variants.
  const { page: other } = await openProduct("Ring", "Product data");
  await field(other, "Brand").fill("Other");

  const rows = page.locator(".variant-rows");
  // Half the scroll height is about where row 5,001 of 10,000 lies, so the list is moved there
  // before the row is looked for.
  await rows.evaluate((list) => (list.scrollTop = list.scrollHeight / 2));
  // The legends count from 1 and the array from 0, so "Variant 5001" is the entry with index 5000
  // and sku S5000.
  const row = page.locator(".variant", { has: page.locator('legend:text-is("Variant 5001")') });
  await row.getByRole("button").click();
  await save(page, "variants");
  await untilTold(page, "Variants saved");
  const remaining = variants.filter(({ sku }) => sku !== "S5000");
  // Compares all 9,999 remaining variants in order, so a neighbour lost or moved by the removal
  // would show too.
  expect((await readProduct(id)).variants).toEqual(remaining);

  // This window edited only the brand, but its copy is out of date. The save must be refused as a
  // whole: the typed brand stays in the field, and the record gets neither the brand nor the
  // removed variant.
  await save(other, "fields");
  await untilTold(other, "Another editor has changed this product");
  expect(await field(other, "Brand").inputValue()).toBe("Other");
  expect(await readProduct(id)).toMatchObject({ variants: { length: 9_999 } });
  expect((await readProduct(id)).brand).toBeUndefined();
  expect(problems).toEqual([]);
});

test("a product that is only looked at follows what another window saves", async () => {
  await createProduct("Bowl");
  const { page } = await openProduct("Bowl", "Product data");
  const { page: other } = await openProduct("Bowl", "Product data");
  await field(page, "Brand").fill("Moonworks");
  await save(page, "fields");
  await expect.poll(() => field(other, "Brand").inputValue()).toBe("Moonworks");
  // This window has just taken over the brand without a reload. That its own save goes through,
  // and isn't refused as outdated, shows that it follows the record and not just the displayed
  // text.
  await field(other, "Currency").fill("EUR");
  await save(other, "fields");
  await untilTold(other, "Product fields saved");
  await expect.poll(() => field(page, "Currency").inputValue()).toBe("EUR");
});

test("what is typed while something is saved or added stays, and waits to be saved", async () => {
  const id = await createProduct("Vase");
  const { page, problems } = await openProduct("Vase", "Product data");
  /** Changes of the product wait here until they are let go. */
  const held: (() => void)[] = [];
  // Holds each change back on its way to the server until the test calls the function put into
  // `held`. That makes the time during a save as long as the typing needs.
  await page.route("**/asset.product.upsert_metadata", async (route) => {
    await new Promise<void>((letGo) => held.push(letGo));
    await route.continue();
  });
  const typeDuring = async (change: () => Promise<void>, brand: string, notice: string) => {
    await change();
    // `change` may return before its request is on the way. Waiting for exactly one held request
    // makes sure that the typing falls into the save.
    await expect.poll(() => held.length).toBe(1);
    await field(page, "Brand").fill(brand);
    // Taking the function out empties `held` again, so the next call can count from zero.
    held.pop()!();
    await untilTold(page, notice);
    expect(await field(page, "Brand").inputValue()).toBe(brand);
    expect(await page.getByRole("status").getByText("Unsaved").count()).toBe(1);
  };

  await field(page, "Currency").fill("EUR");
  // The held request was sent with the currency but before the brand was typed. So the currency is
  // saved afterwards, and the brand still counts as unsaved.
  await typeDuring(() => save(page, "fields"), "typed", "Product fields saved");
  expect(await readProduct(id)).toMatchObject({ currency: "EUR" });
  // One is new, the other is in the library already.
  const files = ["new", "front"].map((name) => [`${name}.png`, picture(name).toString("base64")] as const);
  // A `DataTransfer` can't be passed from the test into the page, so it is built there and kept by
  // handle. The bytes travel as base64; `atob` gives one character per byte, and the character
  // codes restore them.
  const dropped = await page.evaluateHandle((given) => {
    const transfer = new DataTransfer();
    for (const [name, data] of given) {
      transfer.items.add(new File([Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0))], name));
    }
    return transfer;
  }, files);
  const drop = () => page.dispatchEvent("#_qv-pane-assets", "drop", { dataTransfer: dropped });
  // The brand from the first round is still unsaved here. Adding files must not replace it or the
  // text typed meanwhile with the stored value.
  await typeDuring(drop, "typed on", "2 assets added");
  await expect.poll(() => page.locator("#_qv-thumbs .file-card").count()).toBe(2);
  expect(problems).toEqual([]);
});
