import { beforeEach, expect, test, vi } from "vitest";
import page from "../../../index.html?raw";
import { standBy } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { installDesktopBridge } from "../../shell/desktop-bridge-stand-in.ts";
import { connectDetail } from "../shown-asset.ts";
import { renderFiles } from "./detail-files.ts";
import { renderGallery } from "./detail-gallery.ts";
import { renderModelFileStrip } from "./model-file-strip.ts";

const previewed = vi.hoisted(() => vi.fn());
vi.mock("../../preview/viewer/viewer.ts", () => ({
  loadModelPreview: previewed,
  resetViewer() {},
  clearViewerObject() {},
}));
vi.mock("./file-thumbnails.ts", () => ({
  cancelFileThumbnails() {},
  queueFileThumbnails() {},
  fileThumbnailUrl: () => "",
}));

let openId: string;
let models: Asset[];
const answers = new Map<string, (answer: object) => void>();

beforeEach(() => {
  document.body.innerHTML = /<body[^>]*>([\s\S]*)<\/body>/.exec(page)![1]!;
  previewed.mockClear();
  answers.clear();
  models = [
    { id: "a", name: "A", tags: [], folder: "kit", files: [{ name: "far.stl", url: "https://example.org/far.stl" }] },
    { id: "b", name: "B", tags: [] },
  ];
  connectDetail({ ...standBy, getModels: () => models, getCurrentModelId: () => openId });
  vi.stubGlobal("fetch", (path: string) => {
    const filename = new URL(path, location.origin).searchParams.get("filename");
    return new Promise((resolve) => answers.set(filename ?? path, (answer) => resolve(Response.json(answer))));
  });
  show(models[0]!);
});

function show(asset: Asset) {
  openId = asset.id;
  renderModelFileStrip(asset, true);
  renderGallery(asset);
  renderFiles(asset);
}

function drop(...names: string[]) {
  const files = names.map((name) => new File(["solid"], name));
  const event = Object.assign(new Event("drop", { cancelable: true }), { dataTransfer: { files, types: ["Files"] } });
  document.getElementById("model-file-strip")!.dispatchEvent(event);
}

const answer = async (request: string, sent: object) => (await vi.waitUntil(() => answers.get(request)))(sent);
const cards = () => [...document.querySelectorAll("#model-file-strip .file-card:not(.add)")];
const toast = () => document.getElementById("app-toast")?.textContent;

test("dropped 3D files are added, and the last one is shown from the asset's folder", async () => {
  drop("one.stl", "photo.png", "two.STL");
  expect(toast()).toBe("1 file ignored: only 3D files can be added here");
  await answer("one.stl", { duplicate: true, dupeOfName: "Twin" });
  await vi.waitFor(() => expect(toast()).toBe("Not uploaded: the file has the same content as “Twin”"));
  await answer("two.STL", { success: true, localName: "a_two.STL", size: 5 });
  await vi.waitFor(() => expect(previewed.mock.calls.map(([url]) => url)).toEqual(["/downloads/kit/a_two.STL"]));
  expect(cards().map((card) => [card.textContent, card.className])).toEqual([
    ["STLfar.stl⧉", "file-card"],
    ["STLtwo.STL⧉", "file-card active"],
  ]);
  expect([...answers.keys()]).toEqual(["one.stl", "two.STL"]);
});

test("an upload that ends after another asset was opened changes only its own asset", async () => {
  drop("late.stl");
  await vi.waitUntil(() => answers.has("late.stl"));
  show(models[1]!);
  // The library was read again meanwhile, and knows the file.
  const known = { name: "late.stl", localName: "a_late.stl", downloaded: true };
  models = [{ ...models[0]!, files: [known] }, models[1]!];
  await answer("late.stl", { success: true, localName: "a_late.stl", size: 5 });
  await vi.waitFor(() => expect(models[0]!.files).toEqual([{ ...known, size: 5 }]));
  expect([cards(), previewed.mock.calls]).toEqual([[], []]);
});

test("in the desktop's window, the desktop sends what lies on a disk", async () => {
  const uploadAssetFile = vi.fn(async (_assetId: string, { name }: File) => {
    if (name === "broken.stl") throw new Error("ENOSPC: no space left on device, write");
    return { success: true, localName: "a_scan.stl" };
  });
  const getPathForFile = ({ name }: File) => (name === "made.stl" ? "" : `/models/${name}`);
  const desktop = installDesktopBridge({ getPathForFile, uploadAssetFile: uploadAssetFile as never });
  drop("broken.stl", "scan.stl", "made.stl");
  await vi.waitUntil(() => answers.has("made.stl"));
  expect(toast()).toMatch("The disk is full");
  expect(uploadAssetFile.mock.calls.map(([id, { name }]) => [id, name])).toEqual([
    ["a", "broken.stl"],
    ["a", "scan.stl"],
  ]);
  expect(previewed.mock.calls.map(([url]) => url)).toEqual(["/downloads/kit/a_scan.stl"]);
  await answer("made.stl", { success: true, localName: "a_made.stl" });
  desktop.remove();
});

test("a file that is elsewhere can only be downloaded", async () => {
  cards()[0]!.querySelector<HTMLElement>(".open")!.click();
  document.querySelector<HTMLElement>("#file-list .cut")!.click();
  expect(previewed).not.toHaveBeenCalled();
  const button = document.querySelector<HTMLElement>("#file-list .action")!;
  button.click();
  await answer("/api/models/a/files", {});
  await vi.waitFor(() => expect(button.textContent).toBe("Failed"));
  answers.clear();
  button.click();
  await answer("/api/models/a/files", { success: true, localName: "far.stl", size: 2048 });
  await vi.waitFor(() => expect(document.querySelector("#file-list .meta")!.textContent).toBe("2.0 KB"));
});

test("each picture stands in the gallery once, and names stay texts", () => {
  const name = "<b>.png";
  const files = [
    { name, localName: name, downloaded: true },
    { name: "", archivePath: "/a.zip::in/photo.JPG" },
    { name: "._photo.jpg", localName: "._photo.jpg", downloaded: true },
  ];
  show({ ...models[1]!, folder: "kit", cover: "cover.png", images: ["cover.png", name], files });
  const pictures = [...document.querySelectorAll<HTMLImageElement>("#image-gallery img")];
  expect(pictures.map((picture) => picture.getAttribute("src"))).toEqual([
    "/downloads/kit/cover.png",
    "/downloads/kit/%3Cb%3E.png",
    "/api/zip-entry?path=%2Fa.zip%3A%3Ain%2Fphoto.JPG",
  ]);
  const rows = [...document.querySelectorAll("#file-list .file-row .cut")];
  expect(rows.map((row) => row.textContent)).toEqual([name, "in/photo.JPG"]);
});

test("the desktop's file menu splits the 3MF file that it was opened for", async () => {
  const popupFileMenu = vi.fn(async () => undefined);
  const desktop = installDesktopBridge({ popupFileMenu });
  const files = ["a.3mf", "b.3mf"].map((name) => ({ name, localName: name, downloaded: true }));
  show({ ...models[0]!, files });
  for (const row of document.querySelectorAll("#file-list .file-row")) row.dispatchEvent(new Event("contextmenu"));
  expect(popupFileMenu).toHaveBeenLastCalledWith(expect.objectContaining({ localName: "b.3mf", is3mf: true }));
  desktop.send("onSplit3mf", "a");
  const isAsked = () => document.querySelector<HTMLElement>("#dlg-overlay:not([hidden]) .btn-confirm");
  (await vi.waitUntil(isAsked)).click();
  await vi.waitUntil(() => answers.has("/api/models/a/split-3mf"));
  desktop.remove();
});

test("a file in an archive is promised for the next drag only where the desktop can drag files", () => {
  show({ ...models[0]!, files: [{ name: "", archivePath: "/a.zip::part.stl" }] });
  const drag = (members: Parameters<typeof installDesktopBridge>[0]) => {
    const desktop = installDesktopBridge(members);
    document.getElementById("app-toast")?.remove();
    document.querySelector("#file-list .file-row")!.dispatchEvent(new Event("dragstart"));
    desktop.remove();
    return toast();
  };
  expect(drag({})).toBeUndefined();
  expect(drag({ startDragFile() {} })).toMatch(/drag it again/);
});
