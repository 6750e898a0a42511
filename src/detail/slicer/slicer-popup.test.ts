import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Slicer } from "../../../common/desktop-records.ts";
import page from "../../../index.html?raw";
import type { Asset } from "../../shell/assets/library-records.ts";
import { installDesktopBridge } from "../../shell/desktop-bridge-stand-in.ts";
import { canOpenInSlicer, openSlicerPopup } from "./slicer-popup.ts";

const prusa = { name: "PrusaSlicer", exe: "/bin/prusa" };
const orca = { name: "OrcaSlicer", exe: "/bin/orca" };
const file = (localName: string, name = localName) => ({ name, localName, downloaded: true });
const lamp: Asset = { id: "lamp", name: "Lamp", tags: [], files: [file("lamp.stl"), file("lamp.txt")] };
const kit: Asset = { ...lamp, files: [file("a/part.stl", "part.stl"), file("b/part.stl", "part.stl")] };

let slicers: Slicer[];
let launches: unknown[];
let desktop: ReturnType<typeof installDesktopBridge>;

beforeEach(() => {
  document.body.innerHTML = /<body[^>]*>([\s\S]*)<\/body>/.exec(page)![1]!;
  localStorage.clear();
  launches = [];
  desktop = installDesktopBridge({
    detectSlicers: async () => slicers,
    openInSlicer: async (target) => ({ ok: Boolean(launches.push(["system", target])) }),
    openWithSlicer: async (exe, target) => ({ ok: Boolean(launches.push([exe, target])) }),
  });
});
afterEach(() => desktop.remove());

const items = () => [...document.querySelectorAll<HTMLElement>("#slicer-list > *")];
const shown = () => document.querySelector("#slicer-popup.show");
const target = { assetId: "lamp", localName: "lamp.stl" };

test("one file and one slicer need no question", async () => {
  slicers = [prusa];
  openSlicerPopup(lamp);
  await vi.waitFor(() => expect(launches).toEqual([["/bin/prusa", target]]));
  expect(shown()).toBeNull();
});

test("of several slicers the user chooses one, which can be remembered until it is gone", async () => {
  slicers = [prusa, orca];
  openSlicerPopup(lamp);
  await vi.waitFor(() => expect(shown()).not.toBeNull());
  expect(items().map((item) => item.textContent)).toEqual(["PrusaSlicer", "OrcaSlicer", "Set as default slicer"]);
  items()[2]!.querySelector("input")!.checked = true;
  items()[1]!.click();
  await vi.waitFor(() => expect(localStorage.getItem("plivora.defaultSlicer")).toBe("/bin/orca"));
  openSlicerPopup(lamp);
  await vi.waitFor(() => expect(launches).toHaveLength(2));
  slicers = [prusa];
  openSlicerPopup(lamp);
  await vi.waitFor(() => expect(shown()).not.toBeNull());
  document.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
  expect([shown(), launches.length]).toEqual([null, 2]);
});

test("files of one name are told apart by where they lie", async () => {
  slicers = [prusa];
  openSlicerPopup(kit);
  await vi.waitFor(() => expect(items().map((item) => item.textContent)).toEqual(["a/part.stl", "b/part.stl"]));
  items()[1]!.click();
  await vi.waitFor(() => expect(launches).toEqual([["/bin/prusa", { assetId: "lamp", localName: "b/part.stl" }]]));
});

test("without a file that slicers read, or without the desktop, there is nothing to open", () => {
  expect(canOpenInSlicer({ ...lamp, files: [file("lamp.txt"), file("._lamp.stl")] })).toBe(false);
  expect(canOpenInSlicer(lamp)).toBe(true);
  desktop.remove();
  expect(canOpenInSlicer(lamp)).toBe(false);
});
