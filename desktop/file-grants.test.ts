import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { openTestDesktop } from "../testing/desktop.ts";
import { createTestFolder, putFile } from "../testing/folders.ts";
import type { Sender } from "./toolkit/platform.ts";

afterEach(() => vi.useRealTimers());

async function openGrants() {
  const desktop = await openTestDesktop();
  const { context, record, answers, page } = desktop;
  const outside = createTestFolder();
  const from = (): Sender => ({ page, frame: page.mainFrame });
  const authorize = (path: string, ...how: ["show" | "model" | "drag", boolean?]) =>
    context.grants.authorizeDesktopTarget(from(), path, "any", ...how);
  const questions = () => record.messages.splice(0).map((box) => box.detail);
  const allow = () => {
    answers.message = () => 0;
  };
  return { ...desktop, outside, from, authorize, questions, allow };
}

test("the library's files are free, unless a link leads out of it", async () => {
  const { context, outside, from, authorize, questions } = await openGrants();
  const { downloads } = context.folders;
  const own = putFile(join(downloads, "Lamp", "lamp.stl"));
  const foreign = putFile(join(outside, "secret.stl"));
  symlinkSync(foreign, join(downloads, "link.stl"));
  context.grants.grantDesktopSelection(from(), foreign, ["show"]);

  expect(await authorize(own, "show")).toBe(own);
  expect(await authorize(join(downloads, "link.stl"), "show")).toBeNull();
  expect(await authorize(join(downloads, "gone.stl"), "show")).toBeNull();
  expect(questions()).toEqual([]);
});

test("the library's files stay free while the temporary folder is out of reach", async () => {
  const { context, outside, authorize } = await openGrants();
  const own = putFile(join(context.folders.downloads, "lamp.stl"));
  context.folders.temp = join(outside, "circle");
  symlinkSync(context.folders.temp, context.folders.temp);
  expect(await authorize(own, "show")).toBe(own);
});

test("another file is asked for once, for one purpose, for five minutes and for this document", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const { outside, authorize, questions, allow, show } = await openGrants();
  const file = putFile(join(outside, "a.stl"));
  expect(await authorize(file, "show", false)).toBeNull();
  expect(questions()).toEqual([]);
  expect(await authorize(file, "show")).toBeNull();
  expect(questions()).toEqual([file]);

  allow();
  expect(await authorize(file, "show")).toBe(file);
  expect(questions()).toEqual([file]);
  expect(await authorize(file, "show", false)).toBe(file);
  expect(await authorize(file, "drag", false)).toBeNull();
  show("http://127.0.0.1:3456"); // loaded again
  expect(await authorize(file, "show", false)).toBeNull();
  expect(await authorize(file, "show")).toBe(file);
  vi.advanceTimersByTime(300_000);
  expect(await authorize(file, "show", false)).toBeNull();
});

test("a link is asked for by its name and then by its target, which must suit as well", async () => {
  const { outside, authorize, questions, allow } = await openGrants();
  allow();
  const files = { model: putFile(join(outside, "a.stl")), text: putFile(join(outside, "a.txt")) };
  const links = { model: join(outside, "link.stl"), text: join(outside, "text.stl") };
  symlinkSync(files.model, links.model);
  symlinkSync(files.text, links.text);

  expect(await authorize(links.model, "model")).toBe(files.model);
  expect(questions()).toEqual([links.model, files.model]);
  expect(await authorize(files.text, "model")).toBeNull();
  expect(questions()).toEqual([]);
  expect(await authorize(links.text, "model")).toBeNull();
  expect(questions()).toEqual([links.text]);
});

test("a chosen folder covers what lies beneath it, but not where its links lead", async () => {
  const { context, outside, from, authorize, questions, allow } = await openGrants();
  allow();
  const folder = createTestFolder();
  const inside = putFile(join(folder, "deep", "a.stl"));
  symlinkSync(putFile(join(outside, "b.stl")), join(folder, "link.stl"));
  context.grants.grantDesktopSelection(from(), folder, ["show", "extension"]);

  expect(await authorize(inside, "show")).toBe(inside);
  expect(await authorize(join(folder, "link.stl"), "show")).toBeNull();
  const asExtension = (path: string) =>
    context.grants.authorizeDesktopTarget(from(), path, "directory", "extension", false);
  expect(await asExtension(folder)).toBe(folder);
  expect(await asExtension(join(folder, "deep"))).toBeNull();
  expect(questions()).toEqual([]);
});

test("an answer counts for nothing once the page was left, and the oldest permission makes room", async () => {
  const { context, outside, from, authorize, answers, show } = await openGrants();
  const files = Array.from({ length: 129 }, (_, index) => putFile(join(outside, `${index}.stl`)));
  for (const file of files) context.grants.grantDesktopSelection(from(), file, ["show"]);
  expect(await authorize(files[0]!, "show", false)).toBeNull();
  expect(await authorize(files[1]!, "show", false)).toBe(files[1]);

  answers.message = () => {
    show("https://elsewhere.example");
    return 0;
  };
  expect(await authorize(files[0]!, "show")).toBeNull();
});
