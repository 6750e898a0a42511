import { chmodSync, existsSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { openTestDesktop } from "../../testing/desktop.ts";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { setupSlicerIPC } from "./slicers.ts";

const FILES = ["lamp.stl", "parts/arm.3mf", "photo.png", "old.stl", "aux.stl"];

/** An asset whose files lie in the folder "Lamp" of the library; all but one have been downloaded. */
async function openSlicerDesktop() {
  const asked: string[] = [];
  const files = FILES.map((localName) => ({ name: localName, localName, downloaded: localName !== "old.stl" }));
  const localApiJson = async <Answer>(_method: string, path: string) => {
    asked.push(path);
    if (path !== "/api/models/lamp%2F1") throw new Error("not found");
    return { id: "lamp/1", folder: "Lamp", files } as Answer;
  };
  const desk = await openTestDesktop({ localApiJson });
  for (const name of FILES) putFile(join(desk.folders.downloads, "Lamp", name));
  const open = (localName: string, assetId = "lamp/1") => desk.call("open-in-slicer", { assetId, localName });
  return { ...desk, asked, open };
}

test("a model of an asset opens with the system's program for it; what isn't one stays closed", async () => {
  const { context, open, call, record, asked, folders } = await openSlicerDesktop();
  setupSlicerIPC(context);
  expect(await open("parts/arm.3mf")).toEqual({ ok: true });
  expect(record.opened).toEqual([join(folders.downloads, "Lamp/parts/arm.3mf")]);
  expect(await call("show-item-in-folder", { assetId: "lamp/1", localName: "photo.png" })).toBeUndefined();
  expect(record.revealed).toEqual([join(folders.downloads, "Lamp/photo.png")]);

  const denied = { ok: false, error: context.mt("targetDenied") };
  asked.length = 0;
  for (const name of ["photo.png", "../Lamp/lamp.stl", "aux.stl", "lamp.stl "])
    expect(await open(name)).toEqual(denied);
  expect(asked).toEqual([]);
  expect(await open("old.stl")).toEqual(denied);
  expect(await open("lamp.stl", "unknown")).toEqual(denied);
  expect(record.opened).toHaveLength(1);
});

test("an installed slicer gets the model's path and none of our secrets", async () => {
  const { context, call, folders } = await openSlicerDesktop();
  const programs = createTestFolder();
  const output = join(programs, "started");
  const exe = putFile(join(programs, "slicer"), `#!/bin/sh\necho "$# $1 $PLIVORA_LOCAL_TOKEN" > "${output}"\n`);
  chmodSync(exe, 0o755);
  const link = join(programs, "link");
  symlinkSync(exe, link);
  const [slicer, ...others] = [exe, link, join(programs, "missing")].map((exe) => ({ name: "Slicer", exe }));
  setupSlicerIPC(context, [slicer!, ...others]);
  expect(await call("detect-slicers")).toEqual([slicer]);

  vi.stubEnv("PLIVORA_LOCAL_TOKEN", "secret");
  const filePath = { assetId: "lamp/1", localName: "lamp.stl" };
  expect(await call("open-with-slicer", { slicerExe: exe, filePath })).toEqual({ ok: true });
  vi.unstubAllEnvs();
  await vi.waitFor(() => expect(existsSync(output)).toBe(true));
  await vi.waitFor(() => expect(readFileSync(output, "utf8")).toBe(`1 ${join(folders.downloads, "Lamp/lamp.stl")} \n`));
  for (const slicerExe of [link, "/bin/sh", undefined]) {
    expect(await call("open-with-slicer", { slicerExe, filePath })).toMatchObject({ ok: false });
  }
});
