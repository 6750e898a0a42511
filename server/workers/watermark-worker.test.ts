/*
 * Has the worker mark real picture files in a test folder, and judges it by pixels, file names and
 * the task's row. `mark` queues one task, lets the worker take it, and answers the row with the
 * members of its result spread into it. Database, folder, event list and `onEvent` are new for
 * each test; through `onEvent` a test can step in while a batch is under way.
 */
import { existsSync, readdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import sharp from "sharp";
import { beforeEach, expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { addJobRow, readJobRow } from "../../testing/jobs.ts";
import { openTestLibrary } from "../../testing/library.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import { createCapabilityRuntime } from "../tasks/capability-runtime.ts";
import { createWatermarkWorker } from "./watermark-worker.ts";

const white = await sharp({ create: { width: 200, height: 100, channels: 3, background: "#fff" } })
  .png()
  .toBuffer();
/**
 * Red has no green in it, so on white the green channel alone shows how much of the logo covers a
 * pixel.
 */
const redLogo = await sharp({ create: { width: 40, height: 20, channels: 3, background: "#f00" } })
  .png()
  .toBuffer();

let db: Database;
let root: string;
let events: [type: string, payload: unknown][];
let onEvent: (type: string) => void;

beforeEach(() => {
  db = openTestLibrary();
  root = createTestFolder();
  events = [];
  onEvent = () => {};
});

/** Has the worker do one task with pictures in the root, and answers the task's row. */
async function mark(payload: { inputPaths?: string[]; [member: string]: unknown }) {
  const emitEvent: EmitEvent = (type, _actorType, _actorId, payload) => {
    events.push([type, payload]);
    onEvent(type);
  };
  const worker = createWatermarkWorker(createCapabilityRuntime({ db, emitEvent }), { roots: [root] });
  // `join` resolves "..", so "../a.png" names a file beside the root.
  const inputPaths = payload.inputPaths?.map((path) => join(root, path));
  const id = addJobRow(db, { type: "image.watermark", payload: { ...payload, inputPaths } });
  worker.start();
  // `start` looks for a task at once, and `stop` merely clears the timer. So one look is taken,
  // and the task it finds is still brought to its end.
  worker.stop();
  await vi.waitFor(() => expect(readJobRow(db, id).status).toMatch(/done|failed/));
  const { status, error, result } = readJobRow(db, id);
  // A failed task has no result, which leaves just `status` and `error`.
  return { status, error, ...JSON.parse(result ?? "{}") };
}

test("a photo on its side gets its logo into the corner that the viewer sees, half transparent", async () => {
  // Shown upright it is 100 wide and 200 high.
  putFile(join(root, "a.jpg"), await sharp(white).withMetadata({ orientation: 6 }).jpeg().toBuffer());
  const logoPath = putFile(join(root, "logo.png"), redLogo);
  // 40 per cent of the upright width of 100 are 40 pixels; the stored width of 200 would give 80.
  // The logo then covers x from 10 to 49 and y from 170 to 189.
  const task = { inputPaths: ["a.jpg"], logoPath, logoScale: 40, margin: 10, opacity: 0.5, position: "bottom-left" };
  const { files } = await mark(task);
  expect(files).toEqual([join(root, "watermarked/a_watermarked.jpg")]);
  const { data, info } = await sharp(files[0]).raw().toBuffer({ resolveWithObject: true });
  expect([info.width, info.height]).toEqual([100, 200]);
  // 40 by 20 pixels, 10 from the edges
  const greenAt = (x: number, y: number) => Math.round(data[(y * info.width + x) * 3 + 1]! / 16) * 16;
  // The points lie in the logo, above it, left of it and right of it. Opacity 0.5 becomes 128 of
  // 255, which leaves a green of about 127. Rounding to steps of 16 makes that 128 and white 256,
  // and hides the small errors of JPEG.
  expect([greenAt(30, 180), greenAt(30, 165), greenAt(5, 180), greenAt(55, 180)]).toEqual([128, 256, 256, 256]);
});

test("transparent pictures stay transparent, or get a white ground where the format knows no transparency", async () => {
  const clear = sharp({ create: { width: 200, height: 100, channels: 4, background: "#0000" } });
  putFile(join(root, "a.png"), await clear.png().toBuffer());
  putFile(join(root, "a.gif"), await clear.gif().toBuffer());
  const { files } = await mark({ inputPaths: ["a.png", "a.gif"], text: "x" });
  // Four bytes are one pixel of the PNG with its alpha. The JPEG has three channels, so there the
  // fourth byte belongs to the next pixel.
  const corners = files.map(async (file: string) => [...(await sharp(file).raw().toBuffer()).subarray(0, 4)]);
  expect(await Promise.all(corners)).toEqual([
    [0, 0, 0, 0],
    [255, 255, 255, 255],
  ]);
});

test("wide letters aren't cut off", async () => {
  // Black ground makes the white text stand out, so that `trim` cuts down to the letters.
  putFile(join(root, "a.png"), await sharp(white).resize(400, 100, { fit: "fill" }).negate().toBuffer());
  const { files } = await mark({ inputPaths: ["a.png"], text: "WWWWW", position: "top-left", margin: 0, opacity: 1 });
  const { info } = await sharp(files[0]).trim().toBuffer({ resolveWithObject: true });
  // By the expected width of 0.62 a letter, the box would be 124 pixels wide. More than 144 is
  // possible only if the text is measured.
  expect(info.width).toBeGreaterThan(5 * 0.8 * 36);
});

test("of a batch, each picture ends on its own, under a name of its own", async () => {
  for (const path of ["a/cover.png", "b/cover.png", "a/watermarked/cover_watermarked.png"])
    putFile(join(root, path), white);
  // The file exists and so passes the path check; it fails only when it is read as a picture.
  putFile(join(root, "broken.png"), white.subarray(0, 60));
  const inputPaths = ["a/cover.png", "broken.png", "b/cover.png", "a/watermarked/cover_watermarked.png"];
  // Unescaped, the angle brackets would break the SVG that the text is drawn from.
  const { status, outputDir, files, failed } = await mark({ inputPaths, text: "© <me>" });
  expect([status, outputDir]).toEqual(["done", join(root, "a/watermarked")]);
  // The last source is itself called "cover_watermarked.png" and lies in the output folder, so the
  // two covers get the numbers 2 and 3.
  expect(readdirSync(outputDir).sort()).toEqual([
    "cover_watermarked (2).png",
    "cover_watermarked (3).png",
    "cover_watermarked.png",
    "cover_watermarked_watermarked.png",
  ]);
  expect(files).toHaveLength(3);
  expect(failed).toEqual([{ input: join(root, "broken.png"), error: expect.any(String) }]);
  // The broken picture is reported as well, as the second of four.
  const progress = events.filter(([type]) => type === "job.progress").map(([, payload]) => payload);
  expect(progress).toMatchObject(
    [25, 50, 75, 100].map((percent, index) => ({ progress: { done: index + 1, total: 4, percent } })),
  );
});

test("a batch that is cancelled ends before its next picture", async () => {
  for (const name of ["a.png", "b.png"]) putFile(join(root, name), white);
  // The request comes with the first report, so the worker meets it when it asks before "b.png".
  onEvent = (type) => {
    if (type === "job.progress") db.exec("UPDATE job_queue SET status = 'cancel_requested', cancelRequested = 1");
  };
  const { status, files } = await mark({ inputPaths: ["a.png", "b.png"], text: "x" });
  // Cancelling is no failure here: the task is done, with the pictures finished by then.
  expect([status, files]).toEqual(["done", [join(root, "watermarked/a_watermarked.png")]]);
});

const outside = "is outside the configured Plivora storage roots.";
/**
 * The empty `inputPaths` isn't missing, so `images` isn't looked at. The last case gets past the
 * path checks and fails at the picture itself; as no picture succeeds, its error becomes the
 * task's.
 */
const refusals: [what: string, payload: { inputPaths?: string[]; [member: string]: unknown }, error: string][] = [
  ["no pictures", { inputPaths: [], images: ["a.png"], text: "x" }, "inputPaths must contain at least one image."],
  ["a picture elsewhere", { inputPaths: ["a.png", "../a.png"], text: "x" }, `inputPaths[1] ${outside}`],
  ["a picture behind a link", { inputPaths: ["link/hosts"], text: "x" }, `inputPaths[0] ${outside}`],
  ["a missing picture", { inputPaths: ["b.png"], text: "x" }, "inputPaths[0] does not exist."],
  ["results elsewhere", { inputPaths: ["a.png"], text: "x", outputDir: "/etc" }, `outputDir ${outside}`],
  ["a logo elsewhere", { inputPaths: ["a.png"], logoPath: "/etc/hosts" }, `logoPath ${outside}`],
  ["nothing to draw", { inputPaths: ["a.png"], text: " " }, "A text watermark or logoPath is required."],
];
for (const [what, payload, error] of refusals) {
  test(`a batch with ${what} fails, and writes nothing`, async () => {
    putFile(join(root, "a.png"), white);
    // By its spelling "link/hosts" lies in the root, but the link leads out of it.
    symlinkSync("/etc", join(root, "link"));
    expect(await mark(payload)).toEqual({ status: "failed", error });
    expect(existsSync(join(root, "watermarked"))).toBe(false);
  });
}
