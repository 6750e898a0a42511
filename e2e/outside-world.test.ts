import { expect, test } from "vitest";
import { openOutsideWorld } from "../testing/outside-world.ts";
import { openBrowser } from "./browser.ts";
import { startPlivora } from "./plivora.ts";

const place = { ip: "192.0.2.1", country: "NL", city: "Delft", org: "Example" };

test("the started program and a browser reach the hosts that a test plays", async () => {
  const outside = await openOutsideWorld();
  outside.host("ipinfo.io").get("/json", (_req, res) => void res.json(place));
  outside.host("shop.example").get("/", (_req, res) => void res.send("<title>Shop</title>"));

  const plivora = await startPlivora();
  const answer = await fetch(`${plivora.address}/api/test/connection`);
  expect(await answer.json()).toMatchObject({ success: true, ...place });
  await plivora.stop();

  const browser = await openBrowser();
  const page = await browser.newPage();
  for (const address of ["https://shop.example/", "http://shop.example/"]) {
    await page.goto(address);
    expect(await page.title()).toBe("Shop");
  }
  await browser.close();
});
