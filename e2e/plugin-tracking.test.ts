import type { ChildProcess } from "node:child_process";
import { join } from "node:path";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createTestFolder, putFile } from "../testing/folders.ts";
import { findFreePort } from "../testing/free-port.ts";
import { binaryStl, tetrahedron } from "../testing/samples.ts";
import { openTestScreen } from "../testing/screen.ts";
import { openBrowser } from "./browser.ts";
import { killWindow, launchWindow, mintTicket } from "./desktop-program.ts";

interface Asset {
  id: string;
  name: string;
  tags: string[];
  status: number;
  printCount: number;
}

const PLUGINS = ["auto-tagger", "production-tracker"];
/** More than a plug-in could read or change one by one: it may ask the server 300 times a minute. */
const IMPORTED = 700;
const KINDS = [
  { word: "Castle", tags: ["建筑/房屋"] },
  { word: "Wolf tower", tags: ["建筑/房屋", "动物"] },
  { word: "TOOLBOX", tags: ["机械/工具", "功能件"] },
  { word: "Plain", tags: [] },
];

let closeScreen: () => Promise<void>;
let userData: string;
let address: string;
let program: ChildProcess;
let browser: Browser;
let page: Page;
beforeAll(async () => {
  closeScreen = await openTestScreen();
  userData = createTestFolder();
  const port = await findFreePort();
  address = `http://127.0.0.1:${port}`;
  program = await launchWindow(port, userData, { pressed: "Allow", env: { RUN_BUILT_IN_PLUGINS: "1" } });
  browser = await openBrowser();
  page = await browser.newPage({ viewport: { width: 1400, height: 900 } });
  await page.addInitScript(() => localStorage.setItem("plivora.privacy-notice.v1", "accepted"));
  await page.goto(`${address}/#plivora-session=${await mintTicket(program)}`);
  await page.waitForFunction((ids) => {
    const { pluginManager } = window as unknown as {
      pluginManager?: { getPlugin(id: string): { state: string } | undefined };
    };
    return ids.every((id) => pluginManager?.getPlugin(id)?.state === "active");
  }, PLUGINS);
}, 60_000);
afterAll(async () => {
  await browser?.close();
  await killWindow(program, userData);
  await closeScreen();
});

async function ask<Answer>(path: string, body?: object): Promise<Answer> {
  const headers = { "X-Local-Token": "token", "Content-Type": "application/json" };
  const request = body && { method: "POST", body: JSON.stringify(body) };
  return (await fetch(address + path, { headers, ...request })).json() as Promise<Answer>;
}
const listAssets = async () => (await ask<{ models: Asset[] }>("/api/models?limit=10000")).models;

test("a large import is tagged whole, while the user sets a state and a price", async () => {
  const own = await ask<Asset>("/api/models", { name: "Dragon", tags: ["My Pets"] });
  const dragon = async () => (await listAssets()).find(({ id }) => id === own.id);
  await expect.poll(dragon).toMatchObject({ tags: ["My Pets", "动物"] });
  await page.reload();
  const card = page.locator(".asset-card", { hasText: "Dragon" });
  await card.click();
  const folderPath = createTestFolder();
  for (let number = 0; number < IMPORTED; number++) {
    const name = `${KINDS[number % KINDS.length]!.word} ${number}`;
    if (number % 20 === 0) putFile(join(folderPath, `${name}.stl`), binaryStl(tetrahedron(number + 1)));
    else putFile(join(folderPath, `${name}.txt`), name);
  }

  const { jobId } = await ask<{ jobId: string }>("/api/scan-and-import", { folderPath, confirmed: true });

  await page.getByRole("tab", { name: "Production" }).click();
  await page.getByRole("button", { name: "Listed for sale" }).click();
  await page.getByLabel("Sale price ¥").fill("12.5");
  await expect.poll(() => ask(`/api/jobs/${jobId}`), { timeout: 200_000 }).toMatchObject({ status: "done", failed: 0 });

  const untagged = async () => {
    const imported = (await listAssets()).filter(({ id }) => id !== own.id);
    const isTagged = ({ name, tags }: Asset) =>
      tags.join() === KINDS.find(({ word }) => name.startsWith(word))?.tags.join();
    return [imported.length, imported.filter((asset) => !isTagged(asset)).length];
  };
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
}, 300_000);
