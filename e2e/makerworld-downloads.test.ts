/*
 * Signs in to a played MakerWorld from the plugin's page, searches, ticks two designs and
 * downloads them, then asks the program's API what was stored. The outside world and the keyring
 * are set up before the plugin opens, and the program is closed before the keyring is given up.
 */
import { expect, test } from "vitest";
import { createTestFolder } from "../testing/folders.ts";
import { openTestKeyring } from "../testing/keyring.ts";
import { MAKERWORLD_PASSWORD, playMakerWorld } from "../testing/makerworld.ts";
import { openOutsideWorld } from "../testing/outside-world.ts";
import { openBuiltInPlugins } from "./built-in-plugins.ts";

test("ticked designs appear in the library with all that belongs to them, and only once", async () => {
  const cloud = playMakerWorld(await openOutsideWorld());
  // Changed before the search, so design 1001 already names a picture on another host when it is
  // found and downloaded.
  cloud.change("global", 1001, { designExtension: { design_pictures: ["https://elsewhere.example/photo.png"] } });
  const logOut = await openTestKeyring(createTestFolder());
  const { page, ask, close } = await openBuiltInPlugins(["makerworld"]);
  const press = (name: RegExp) => page.getByRole("button", { name }).click();
  await press(/^MakerWorld search/);
  await page.locator("#mwp-gl-btn").click();
  await page.locator("#mwp-email:focus").waitFor(); // it takes the focus a moment after the form has opened
  await page.getByPlaceholder("Email address").fill("ann@example.com");
  await page.getByPlaceholder("Password", { exact: true }).fill(MAKERWORLD_PASSWORD);
  await press(/^Next$/);
  await page.getByText("ann@example.com").waitFor();

  await page.getByPlaceholder("Search MakerWorld models…").fill("dragon");
  await page.keyboard.press("Enter");
  const found = page.getByRole("article");
  // `hasText` matches parts of a text, so "Dragon 1" would also find a "Dragon 10"; `first`
  // settles on the topmost.
  for (const name of ["Dragon 1", "Dragon 2"])
    await found.filter({ hasText: name }).first().getByRole("checkbox").check();
  await press(/^Download selected/);
  const covers = page.locator(".asset-card img");
  // A picture that hasn't loaded, or can't, has a natural width of 0. Two widths of 400 thus show
  // that both covers arrived.
  const loaded = () => covers.evaluateAll((all) => all.map((cover) => (cover as HTMLImageElement).naturalWidth));
  await expect.poll(loaded).toEqual([400, 400]);
  const { models } = await ask<{ models: object[] }>("/api/models");
  const files = [{ mediaId: "mw:instance:10011" }, { mediaId: "mw:instance:10012" }];
  const sourceUrl = "https://makerworld.com/en/models/1001-dragon-1";
  expect(models.at(-1)).toMatchObject({ name: "Dragon 1", source: "makerworld", sourceUrl, files });

  const first = found.first().getByRole("button");
  await first.click();
  await expect.poll(() => first.textContent()).toBe("Already exists");
  // Still the two ticked designs: asking for one again changed its button and added nothing.
  expect((await ask<{ total: number }>("/api/models")).total).toBe(2);
  await close();
  await logOut();
});
