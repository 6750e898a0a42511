import { join } from "node:path";
import { expect, test } from "vitest";
import { downloadFile } from "../server/core/download-helper.ts";
import { createOutboundHttp } from "../server/core/outbound-http.ts";
import { createTestFolder } from "./folders.ts";
import { breakOff, openOutsideWorld, sendEndlessly } from "./outside-world.ts";

test("a test's own process reaches the played hosts, by way of its proxy, too, and nobody else", async () => {
  const outside = await openOutsideWorld();
  outside.host("old.example").get("/model", (_req, res) => res.redirect("https://new.example/model"));
  outside.host("new.example").get("/model", (_req, res) => void res.json({ name: "Dragon" }));
  const settings = { proxy: "" };
  const { httpGet } = createOutboundHttp(() => settings);
  const urls = () => outside.requests.splice(0).map(({ url }) => url);

  expect((await httpGet("http://old.example/model")).body.toString()).toBe('{"name":"Dragon"}');
  expect(urls()).toEqual(["http://old.example/model", "https://new.example/model"]);
  settings.proxy = "http://proxy.example:3128";
  expect((await httpGet("https://new.example/model")).body.toString()).toBe('{"name":"Dragon"}');
  expect(urls()).toEqual(["new.example:443", "https://new.example/model"]);
  await expect(fetch("https://nobody.example/")).rejects.toThrow();
});

test("a body breaks off, or goes on until its reader has had enough", async () => {
  const site = (await openOutsideWorld()).host("site.example");
  site.get("/half", (_req, res) => breakOff(res, "half"));
  site.get("/endless", (_req, res) => sendEndlessly(res));
  const download = (name: string) =>
    downloadFile(`https://site.example/${name}`, join(createTestFolder(), name), { maxBytes: 1_000_000 });
  await expect(download("half")).rejects.toMatchObject({ code: "DOWNLOAD_ABORTED" });
  await expect(download("endless")).rejects.toMatchObject({ code: "DOWNLOAD_TOO_LARGE" });
});
