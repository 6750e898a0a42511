/*
 * Drives the product collecting plug-in in a real browser page, against shops that the test itself
 * answers for. Each test registers routes on hosts of the outside world, sends the tab page `site`
 * to one of them, lets the plug-in act, and then asks the program's own API what ended up in the
 * library. The program and the tab page are opened once and shared, so what one test collects is
 * still there in the next one. The tests therefore look products up by name instead of counting
 * them.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openOutsideWorld } from "../testing/outside-world.ts";
import { png } from "../testing/samples.ts";
import { openBuiltInPlugins } from "./built-in-plugins.ts";
import { openTabPage } from "./tab-page-double.ts";

interface Product {
  name: string;
  cover: string | null;
  properties: { title: string; price?: number; sourceUrl: string };
}

const outside = await openOutsideWorld();
let program: Awaited<ReturnType<typeof openBuiltInPlugins>>;
let site: Awaited<ReturnType<typeof openTabPage>>;
beforeAll(async () => {
  program = await openBuiltInPlugins(["productpack-collector"]);
  site = await openTabPage(program.page);
});
afterAll(() => program?.close());

/**
 * Gives undefined until the product is in the library. `expect.poll` takes that as a mismatch and
 * asks again, so callers need no wait of their own.
 */
const findProduct = async (name: string) => {
  const { models } = await program.ask<{ models: Product[] }>("/api/models");
  return models.find((model) => model.name === name);
};
/**
 * The expression runs in the shop's page, so call this after `goto`. Until the capture object
 * exists it yields undefined and the wait goes on. Requests sent before that moment might be
 * missed, which is why the test clicks Load only afterwards.
 */
const waitForCapture = () => site.waitForFunction("window.__PLIVORA_PRODUCTPACK_NETWORK_CAPTURE__?.installed");

test("a product that only the shop's own requests hold is read, and they bring the shop what they did before", async () => {
  const shop = outside.host("www.temu.com");
  shop.get("/goods.html", (_req, res) => void res.send(LATE_SHOP));
  shop.get("/api/pdp/:id", (req, res) => {
    res.json({
      result: { goodsName: `Lamp ${req.params.id}`, price: "12,50", name: `Lamp ${req.params.id}`, sku: "L" },
    });
  });
  shop.get("/api/film", (_req, res) => void res.type("bin").send(Buffer.from([1, 2, 3])));
  await site.goto("https://www.temu.com/goods.html");
  await waitForCapture();
  await site.getByRole("button", { name: "Load" }).click();
  // This line appears only if all four requests gave the page its usual results: two JSON answers,
  // three untouched bytes, and a TypeError for the host that doesn't answer.
  await site.getByText("Lamp 1, Lamp 2, 3 bytes, TypeError").waitFor();
  const captured = await site.evaluate("window.__PLIVORA_PRODUCTPACK_NETWORK_CAPTURE__.entries");
  // An array in `toMatchObject` must also have the same length. The page sends four requests, so
  // this also shows that the binary film and the failed fetch leave no entry.
  expect(captured).toMatchObject([
    { source: "fetch", url: "/api/pdp/1", method: "GET", status: 200, body: { result: { sku: "L" } }, textSnippet: "" },
    { source: "xhr", url: "/api/pdp/2", contentType: expect.stringContaining("json") },
  ]);

  const { page } = program;
  await page.locator("#browse-btn").click();
  await page.getByRole("button", { name: "Collect", exact: true }).click();
  await page.getByRole("button", { name: "Collect as ProductPack" }).click();
  // The price comes from the shop as the text "12,50" and must be stored as the number 12.5. "Lamp
  // 2" is the one fetched by XMLHttpRequest, the later of the two.
  await expect.poll(() => findProduct("Lamp 2")).toMatchObject({ properties: { price: 12.5 } });
  await page.keyboard.press("Escape");
});

const LATE_SHOP = `<!doctype html><title>Shop</title><button>Load</button><p></p><script>
  const late = (id) => new Promise((resolve) => {
    const request = new XMLHttpRequest();
    request.open("GET", "/api/pdp/" + id);
    request.onload = () => resolve(JSON.parse(request.responseText));
    request.send();
  });
  document.querySelector("button").onclick = async () => {
    const first = await (await fetch("/api/pdp/1")).json();
    const second = await late(2);
    const film = await (await fetch("/api/film")).arrayBuffer();
    const failure = await fetch("https://nowhere.example/item").catch((error) => error.name);
    const names = [first.result.goodsName, second.result.goodsName, film.byteLength + " bytes", failure];
    document.querySelector("p").textContent = names.join(", ");
  };
</script>`;

test("a click on the button over a picture collects its product, and the shop's page stays", async () => {
  const shop = outside.host("www.taobao.com");
  const items = outside.host("item.taobao.com");
  shop.get("/", (_req, res) => void res.send(SHOP_WINDOW));
  // The picture named small gets 100 where the others get 200, which leaves it without a button at
  // first.
  shop.get("/:name.png", (req, res) => void res.type("png").send(png(req.params.name === "small" ? 100 : 200, 200)));
  items.get("/item.htm", (req, res) => {
    res.send(`<h1>Vase ${req.query.id}</h1><img src="https://www.taobao.com/vase.png" alt="cover">`);
  });
  await site.goto("https://www.taobao.com/");
  const button = site.getByRole("button", { name: "Collect this product as a ProductPack" });
  await button.first().waitFor({ state: "attached" });
  // Three pictures are linked, but one button is expected: the small one doesn't get any yet, and
  // the help picture doesn't lead to an item.
  expect(await button.count()).toBe(1);
  await site.getByRole("img", { name: "Vase" }).hover();
  await expect.poll(() => button.evaluate((element) => getComputedStyle(element).opacity)).toBe("1");
  // The wait starts before the click and is awaited after it. Started later, it could miss the
  // message.
  const isQueued = site.waitForFunction(() => document.body.textContent.includes("Added to collection"));
  await button.click();
  await isQueued; // it says so for a moment only
  await site.getByText("Collect this product").waitFor();
  await expect
    .poll(() => findProduct("Vase 7"))
    .toMatchObject({
      cover: expect.any(String),
      properties: { sourceUrl: "https://item.taobao.com/item.htm?id=7" },
    });
  expect(site.url()).toBe("https://www.taobao.com/");

  // Widened from 100 to 120, the picture becomes large enough for a button of its own, on a page
  // that has already been looked through.
  await site.getByRole("img", { name: "Small" }).evaluate((picture: HTMLImageElement) => {
    picture.width = 120;
    document.body.append("The page goes on");
  });
  await expect.poll(() => button.count()).toBe(2);
  // A click near the corner, away from the button, must still follow the shop's own link to the
  // item.
  await site.getByRole("img", { name: "Vase" }).click({ position: { x: 5, y: 5 } });
  await site.getByRole("heading", { name: "Vase 7" }).waitFor();
});

const SHOP_WINDOW = `<!doctype html><title>Shop</title>
  <a href="//item.taobao.com/item.htm?id=7"><img src="vase.png" alt="Vase"></a>
  <a href="//item.taobao.com/item.htm?id=9"><img src="small.png" alt="Small"></a>
  <a href="/help"><img src="help.png" alt="Help"></a>`;
