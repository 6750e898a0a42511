import { beforeEach, expect, test, vi } from "vitest";
import { beginPreview } from "./current-preview.ts";
import { readMeshes, readMeshesOnce } from "./read-meshes.ts";

const FILE = "/downloads/large.stl";
const fetched = vi.fn(async (_address: string) => new Response("solid"));

/** Answers for each file that it holds one mesh. */
class Reader {
  onmessage?: (event: object) => void;
  postMessage() {
    const file = { meshes: [{ positions: [] }] };
    setTimeout(() => this.onmessage?.({ data: { file }, ports: [] }));
  }
  terminate() {}
}

beforeEach(() => {
  fetched.mockClear();
  vi.stubGlobal("fetch", fetched);
  vi.stubGlobal("Worker", Reader);
});

test("the picture of a file that the viewer reads or shows comes from there, as long as it does", async () => {
  const { signal } = beginPreview(FILE);
  const shown = readMeshes(FILE, "stl", signal);
  expect(await readMeshesOnce(FILE, "stl")).toBe(await shown);
  expect(await readMeshesOnce(FILE, "stl")).toBe(await shown);
  expect(fetched).toHaveBeenCalledTimes(1);
  await readMeshesOnce("/downloads/other.stl", "stl");
  beginPreview(null);
  await readMeshesOnce(FILE, "stl");
  expect(fetched).toHaveBeenCalledTimes(3);
});

test("a file that the viewer has given up is read for its picture all the same", async () => {
  fetched.mockRejectedValueOnce(new Error("aborted"));
  const shown = readMeshes(FILE, "stl", beginPreview(FILE).signal).catch(() => null);
  expect((await readMeshesOnce(FILE, "stl")).meshes).toHaveLength(1);
  expect(await shown).toBeNull();
});

test("a file that no browser can hold isn't loaded", async () => {
  const cancel = vi.fn();
  const headers = { "Content-Length": String(3 * 1024 ** 3) };
  fetched.mockResolvedValueOnce(new Response(new ReadableStream({ cancel }), { headers }));
  await expect(readMeshes(FILE, "stl")).rejects.toThrow("too large");
  expect(cancel).toHaveBeenCalled();
});
