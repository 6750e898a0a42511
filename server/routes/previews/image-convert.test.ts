/*
 * These tests ask the PSD and EXR preview routes for pictures in a fresh downloads folder. One
 * checks that a document comes back as PNG and is converted again after a change, the other that
 * unfit paths and broken files are refused.
 */
import { utimesSync } from "node:fs";
import { join } from "node:path";
import { createCanvas } from "@napi-rs/canvas";
import { writePsdBuffer } from "ag-psd";
import sharp from "sharp";
import { expect, test } from "vitest";
import { createLibraryFolder, putFile } from "../../../testing/folders.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { registerImageConvertRoutes } from "./image-convert.ts";

async function serveLibrary() {
  const { dirs } = createLibraryFolder();
  const address = await serveRoutes((app) => registerImageConvertRoutes(app, { DIRS: dirs }));
  return {
    put: (name: string, content: string | Uint8Array) => putFile(join(dirs.downloads, name), content),
    ask: (format: "psd" | "exr", path: string) =>
      fetch(`${address}/api/${format}-preview?${new URLSearchParams({ path })}`),
  };
}

/**
 * The width is the one thing that varies, so it tells which version of the file an answer was made
 * from. The cast bridges the canvas type that the library expects and the one made here.
 */
const psd = (width: number) => writePsdBuffer({ width, height: 2, canvas: createCanvas(width, 2) as never });

test("a Photoshop document is shown as PNG, until it changes", async () => {
  const { ask, put } = await serveLibrary();
  const readWidth = async () => {
    const answer = await ask("psd", "a/b.PSD");
    expect(answer.headers.get("content-type")).toBe("image/png");
    return (await sharp(await answer.arrayBuffer()).metadata()).width;
  };
  const path = put("a/b.PSD", psd(3));
  expect(await readWidth()).toBe(3);
  put("a/b.PSD", psd(4));
  // A time far from that of the first writing makes the change visible even when both writes fall
  // within one clock tick.
  utimesSync(path, 1, 1);
  expect(await readWidth()).toBe(4);
});

test("what is no such picture is refused with its reason", async () => {
  const { ask, put } = await serveLibrary();
  // The signature is followed by the version as two bytes, 0 and 2, which marks the large variant;
  // a regular document has 1. Latin-1 writes each character as a single byte.
  put("large.psd", Buffer.from("8BPS\0\u0002and so on", "latin1"));
  // The signature alone: the file ends before its version, which is a reading error (500) and not
  // an unsupported kind (422).
  put("short.psd", "8BPS");
  put("a.exr", "junk");
  const refusals = [
    ["psd", "/data/a.zip::a.psd", 400, "zip-nested files not supported for this format"],
    ["psd", "../a.psd", 400, "Invalid path"],
    ["psd", "gone.txt", 404, "Not found"],
    ["psd", "a.exr", 400, "Wrong file type for this endpoint"],
    ["psd", "large.psd", 422, "PSB is not supported — only regular PSD"],
    ["psd", "short.psd", 500, expect.any(String)],
    ["exr", "a.exr", 500, expect.any(String)],
  ] as const;
  for (const [format, path, status, error] of refusals) {
    const answer = await ask(format, path);
    expect([path, answer.status, await answer.json()]).toEqual([path, status, { error }]);
  }
});
