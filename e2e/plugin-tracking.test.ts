/*
 * Lets two built-in plug-ins work at once on a large library: one tags 700 imported assets while
 * the other keeps a state and a price that are entered in the page. The library is read over the
 * API and polled until it settles, and a reload at the end shows that the entries were stored.
 */
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createTestFolder, putFile } from "../testing/folders.ts";
import { binaryStl, tetrahedron } from "../testing/samples.ts";
import { openBuiltInPlugins } from "./built-in-plugins.ts";

interface Asset {
  id: string;
  name: string;
  tags: string[];
  status: number;
  printCount: number;
}

/** More than a plug-in could read or change one by one: it may ask the server 300 times a minute. */
const IMPORTED = 700;
/**
 * The files take these in turn, 175 of each kind. The tags stand in the order in which they are
 * expected, and Plain checks that a name without a known word gets none.
 */
const KINDS = [
  { word: "Castle", tags: ["建筑/房屋"] },
  { word: "Wolf tower", tags: ["建筑/房屋", "动物"] },
  { word: "TOOLBOX", tags: ["机械/工具", "功能件"] },
  { word: "Plain", tags: [] },
];

let program: Awaited<ReturnType<typeof openBuiltInPlugins>>;
let page: typeof program.page;
beforeAll(async () => {
  program = await openBuiltInPlugins(["auto-tagger", "production-tracker"]);
  page = program.page;
});
afterAll(() => program?.close());

const listAssets = async () => (await program.ask<{ models: Asset[] }>("/api/models?limit=10000")).models;

test("a large import is tagged whole, while the user sets a state and a price", async () => {
  const own = await program.ask<Asset>("/api/models", { name: "Dragon", tags: ["My Pets"] });
  const dragon = async () => (await listAssets()).find(({ id }) => id === own.id);
  await expect.poll(dragon).toMatchObject({ tags: ["My Pets", "动物"] });
  await page.reload();
  const card = page.locator(".asset-card", { hasText: "Dragon" });
  await card.click();
  const folderPath = createTestFolder();
  for (let number = 0; number < IMPORTED; number++) {
    const name = `${KINDS[number % KINDS.length]!.word} ${number}`;
    // One file in twenty is a model, 35 altogether; as 20 is a multiple of the four kinds, these
    // are Castles. The text files hold their own names, so no two of them are alike.
    if (number % 20 === 0) putFile(join(folderPath, `${name}.stl`), binaryStl(tetrahedron(number + 1)));
    else putFile(join(folderPath, `${name}.txt`), name);
  }

  const { jobId } = await program.ask<{ jobId: string }>("/api/scan-and-import", { folderPath, confirmed: true });

  await page.getByRole("tab", { name: "Production" }).click();
  await page.getByRole("button", { name: "Listed for sale" }).click();
  await page.getByLabel("Sale price ¥").fill("12.5");
  await expect
    .poll(() => program.ask(`/api/jobs/${jobId}`), { timeout: 600_000 })
    .toMatchObject({ status: "done", failed: 0 });

  const untagged = async () => {
    const imported = (await listAssets()).filter(({ id }) => id !== own.id);
    // Joined, Plain's two empty lists compare as empty strings. A name that fits no kind gives
    // undefined and counts as untagged.
    const isTagged = ({ name, tags }: Asset) =>
      tags.join() === KINDS.find(({ word }) => name.startsWith(word))?.tags.join();
    return [imported.length, imported.filter((asset) => !isTagged(asset)).length];
  };
  // The count guards against an empty or half-filled list, in which nothing might be untagged
  // either.
  await expect.poll(untagged).toEqual([IMPORTED, 0]);
  expect(await dragon()).toMatchObject({ tags: ["My Pets", "动物"], status: 12 });

  await page.reload();
  await page
    .getByPlaceholder(/Search/)
    .first()
    .fill("Dragon");
  await card.getByText("Listed for sale").waitFor();
  await card.click();
  await page.getByRole("tab", { name: "Production" }).click();
  await expect.poll(() => page.getByLabel("Sale price ¥").inputValue()).toBe("12.5");
});
