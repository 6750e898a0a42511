import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createTestFolder } from "../testing/folders.ts";
import { findFreePort } from "../testing/free-port.ts";
import { openOutsideWorld } from "../testing/outside-world.ts";
import { binaryStl, png, zip } from "../testing/samples.ts";
import { openTestScreen } from "../testing/screen.ts";
import { killWindow, launchWindow, runInWindow } from "./desktop-program.ts";
import { handsIn } from "./hands.ts";

const SITE = "https://models.example";
const ODD_NAME = `Größe 50% "龙" 🐉 token#1 ${"模型".repeat(60)}.stl`;

let closeScreen: () => Promise<void>;
beforeAll(async () => {
  closeScreen = await openTestScreen();
});
afterAll(() => closeScreen());

interface Listed {
  name: string;
  cover: string | null;
  sourceUrl: string;
}

test("one click on a download brings the model into the library, once and whole", async () => {
  const outside = await openOutsideWorld();
  const site = outside.host("models.example");
  const files: Record<string, Buffer> = {
    "star.stl": binaryStl(),
    "set.zip": zip({ "a.stl": binaryStl(), "picture.png": png(), "__MACOSX/._a.stl": "mac" }),
    [ODD_NAME]: Buffer.from("odd"),
  };
  site.get("/cover.png", (_req, res) => void res.type("png").send(png(300, 300)));
  site.get("/get/:number", (req, res) => {
    const [name, content] = Object.entries(files)[Number(req.params.number)]!;
    res.set("Content-Disposition", `attachment; filename*=UTF-8''${encodeURIComponent(name)}`).send(content);
  });
  site.get("/broken", (_req, res) => {
    res.set({ "Content-Disposition": "attachment; filename=broken.stl", "Content-Length": "1000" });
    res.write("a part", () => setTimeout(() => res.destroy(), 300));
  });
  site.get("/endless", (_req, res) => {
    res.set("Content-Disposition", "attachment; filename=endless.stl").type("model/stl").write("a part");
  });
  site.get("/page/:path", (req, res) => {
    const meta = `<meta property="og:image" content="/cover.png">`;
    const link = `<a href="/${req.params.path.replace("-", "/")}" style="position:fixed;inset:0">Download</a>`;
    res.send(`<!doctype html><title>Models</title>${meta}${link}`);
  });

  const [userData, port] = [createTestFolder(), await findFreePort()];
  let program = await launchWindow(port, userData);
  let hands = handsIn(program);
  const list = () =>
    runInWindow(program, `return (await (await fetch("/api/models?limit=50")).json()).models`) as Promise<Listed[]>;
  const names = async () => (await list()).map(({ name }) => name).sort();
  const bubble = () => runInWindow(program, `return document.querySelector("#dl-progress-bubble").innerText`);
  const download = async (path: string) => {
    const timesAsked = (wanted: string) => outside.requests.filter(({ url }) => url === `${SITE}/${wanted}`).length;
    const [page, file] = [`page/${path}`, path.replace("-", "/")];
    const [pagesBefore, filesBefore] = [timesAsked(page), timesAsked(file)];
    await hands.visit(`${SITE}/${page}`);
    await vi.waitFor(() => expect(timesAsked(page)).toBeGreaterThan(pagesBefore));
    await vi.waitFor(async () => {
      await hands.click("#qb-content", [200, 200]);
      expect(timesAsked(file)).toBeGreaterThan(filesBefore);
    }, 300_000);
  };

  await hands.click("#privacy-notice button");
  await download("get-0");
  await vi.waitFor(async () => expect(await names()).toEqual(["star"]));
  const [star] = await list();
  expect(star).toMatchObject({ sourceUrl: `${SITE}/get/0` });
  expect(readFileSync(join(userData, "covers", star!.cover!))).toEqual(png(300, 300));
  await download("get-1");
  await vi.waitFor(async () => expect(await names()).toEqual(["set", "star"]));
  await download("get-2");
  await vi.waitFor(async () => expect(await list()).toHaveLength(3));
  expect((await names())[0]).toMatch(/^Größe 50% _龙_ 🐉 token#1 模型/);
  await download("get-0");
  const receipts = () => runInWindow(program, `return document.querySelector("#browser-download-receipts").innerText`);
  await vi.waitFor(async () => expect(await receipts()).toContain("already exists"));
  expect(await list()).toHaveLength(3);

  await download("broken");
  await vi.waitFor(async () => expect(await bubble()).toContain("Download interrupted."));
  await download("endless");
  await vi.waitFor(async () => expect(await bubble()).toContain("endless.stl"));
  await killWindow(program, userData);

  program = await launchWindow(port, userData);
  hands = handsIn(program);
  expect(await list()).toHaveLength(3);
  const stored = readdirSync(join(userData, "downloads"));
  expect(stored.filter((name) => /endless|broken|\.part$/.test(name))).toEqual([]);
  await hands.visit(`${SITE}/page/get-0`);
  await vi.waitFor(() => expect(readdirSync(join(userData, "incoming"))).toEqual([]));
  expect(existsSync(join(userData, "downloads", "star.stl"))).toBe(true);
  await killWindow(program, userData);
  expect(outside.requests.filter(({ url }) => !url.startsWith(SITE))).toEqual([]);
});
