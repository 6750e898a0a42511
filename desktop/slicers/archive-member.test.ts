import { readdirSync, readFileSync, symlinkSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import { openTestDesktop } from "../../testing/desktop.ts";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { zip } from "../../testing/samples.ts";
import type { MenuItem } from "../toolkit/platform.ts";
import { setupFileDrags } from "./file-drags.ts";
import { setupFileMenu } from "./file-menu.ts";

async function openArchiveDesktop() {
  const desk = await openTestDesktop();
  setupFileDrags(desk.context);
  setupFileMenu(desk.context);
  const members = { "parts/arm.stl": "arm", "..": "up", "notes.txt": "notes" };
  const archive = putFile(join(desk.folders.downloads, "Lamp/all.zip"), zip(members));
  return { ...desk, archive };
}

test("a file inside an archive is dragged out as a new file each time", async () => {
  const { call, archive, record, temp } = await openArchiveDesktop();
  const drag = (member: string) => call("drag-zip-sync", archive + member);
  const paths = [await drag("::parts/arm.stl"), await drag("::parts/arm.stl")] as string[];
  expect(record.drags).toEqual(paths);
  expect(new Set(paths).size).toBe(2);
  expect(paths.map((path) => [basename(path), readFileSync(path, "utf8")])).toEqual([
    ["arm.stl", "arm"],
    ["arm.stl", "arm"],
  ]);
  for (const member of ["", "::arm.stl", "::.."]) expect(await drag(member)).toBeNull();
  expect(readdirSync(join(temp, "plivora-drag"))).toHaveLength(2);

  await call("ondragstart", { folder: "Lamp", localName: "all.zip" });
  await call("ondragstart", { folder: "Lamp", localName: "../../config.json" });
  expect(record.drags.slice(2)).toEqual([archive]);
});

test("a file's menu opens and shows it, and offers what fits", async () => {
  const { call, archive, record, folders } = await openArchiveDesktop();
  const link = join(createTestFolder(), "link");
  symlinkSync(folders.temp, link, "junction"); // as on every Mac
  folders.temp = link;
  const labels = (items: readonly MenuItem[] = []) =>
    items.map((item) => (item === "separator" ? "" : item.label.split(" ")[0]));
  await call("popup-file-menu", { archivePath: `${archive}::parts/arm.stl`, is3mf: true, modelId: "lamp" });
  await call("popup-file-menu", { folder: "Lamp", localName: "all.zip" });
  await call("popup-file-menu", { is3mf: true, modelId: "lamp" });
  await call("popup-file-menu", { archivePath: `${archive}::missing.stl` });
  expect(record.menus.map(labels)).toEqual([["Open", "Show", "", "Split"], ["Show"], ["Split"]]);

  const [open] = record.menus[0]!;
  if (open !== "separator") open?.click();
  await expect.poll(() => record.opened.map((path) => basename(path))).toEqual(["arm.stl"]);
});
