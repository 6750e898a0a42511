import { beforeEach, expect, test, vi } from "vitest";
import { cancelFileThumbnails, queueFileThumbnails } from "./file-thumbnails.ts";

const MIB = 1024 * 1024;
/** Ends the drawing of a file; only those that are being drawn stand here. */
const drawing = new Map<string, (picture: string | null) => void>();
vi.mock("../../preview/covers/thumb-renderer.ts", () => ({
  renderThumbnail: (url: string) =>
    new Promise((resolve) => {
      const name = decodeURIComponent(url).split(/[/:]/).at(-1)!;
      drawing.set(name, (picture) => drawing.delete(name) && resolve(picture));
    }),
}));
const fetched = vi.fn(async (_path: string, _options: RequestInit) => Response.json({}));

beforeEach(() => {
  drawing.clear();
  fetched.mockClear();
  vi.stubGlobal("fetch", fetched);
  vi.stubGlobal("requestIdleCallback", (go: () => void) => setTimeout(go));
  HTMLImageElement.prototype.decode = () => Promise.reject(new Error("no thumbnail yet"));
});

const local = (localName: string, size = 1) => ({ name: "", localName, size: size * MIB, downloaded: true });
const entry = (name: string, size: number) => ({ name, archivePath: `/a.zip::${name}`, size: size * MIB });
const untilDrawn = (...names: string[]) => vi.waitFor(() => expect([...drawing.keys()].sort()).toEqual(names));
const savedKeys = () => fetched.mock.calls.map(([, options]) => JSON.parse(String(options.body)).fileKey);

test("small files are drawn first, few at a time, and large ones singly at the end", async () => {
  const files = [
    local("huge.stl", 100),
    ...["1.stl", "2.stl", "3.stl"].map((name) => local(name)),
    entry("large.stl", 30),
    entry("small.stl", 1),
    { name: "far.stl", url: "https://example.org/far.stl" },
  ];
  const shown = vi.fn();
  const done = queueFileThumbnails({ id: "a", name: "", tags: [], files }, files, shown);
  await untilDrawn("1.stl", "2.stl", "small.stl");
  drawing.get("2.stl")!("picture");
  await untilDrawn("1.stl", "3.stl", "small.stl");
  for (const name of ["1.stl", "3.stl", "small.stl"]) drawing.get(name)!(null);
  await untilDrawn("huge.stl");
  drawing.get("huge.stl")!("picture");
  await untilDrawn("large.stl");
  drawing.get("large.stl")!("picture");
  await done;
  expect(savedKeys()).toEqual(["2.stl", "huge.stl", "/a.zip::large.stl"]);
  expect(shown.mock.calls[0]).toEqual(["2.stl", "picture"]);
});

test("what is drawn after the asset was left is neither saved nor shown", async () => {
  const shown = vi.fn();
  const files = [local("late.stl")];
  const done = queueFileThumbnails({ id: "b", name: "", tags: [], files }, files, shown);
  await untilDrawn("late.stl");
  cancelFileThumbnails();
  drawing.get("late.stl")!("picture");
  await done;
  expect([savedKeys(), shown.mock.calls]).toEqual([[], []]);
});
