import { beforeEach, expect, test, vi } from "vitest";
import type { LocalFileImportResult } from "../../common/desktop-records.ts";
import { ALL_NEW_CONTENT } from "../../common/import-questions.ts";
import type { DesktopBridge } from "../shell/desktop-bridge.ts";
import { installDesktopBridge } from "../shell/desktop-bridge-stand-in.ts";
import { importLocalFiles } from "./local-import.ts";

const file = (name: string, sizeBytes = 3) => new File([new Uint8Array(sizeBytes)], name);
const MB = 1024 * 1024;
const answer = vi.fn<(body: { mode: string; files: { filename: string }[] }) => Response>();

beforeEach(() => {
  answer.mockReset();
  answer.mockImplementation(({ files }) =>
    Response.json({ imported: 1, results: [{ status: "imported", id: files[0]!.filename }] }),
  );
  vi.stubGlobal("fetch", async (_path: string, { body }: RequestInit) => answer(JSON.parse(String(body))));
});

test("what an operating system leaves behind is never sent", async () => {
  const junk = ["Thumbs.db", "DESKTOP.INI", "._part.stl", "__MACOSX/part.stl"].map((name) => file(name));
  expect(await importLocalFiles(junk, { mode: "attach" })).toMatchObject({ ok: 0, failed: 0, ignored: 4 });
  expect(answer).not.toHaveBeenCalled();
});

test("without the desktop 10 MB go through, and not a byte more, however it is divided", async () => {
  expect(await importLocalFiles([file("a.stl", 10 * MB)], { mode: "attach" })).toMatchObject({ ok: 1, ids: ["a.stl"] });
  answer.mockClear();
  const two = [file("a.stl", 6 * MB), file("b.stl", 6 * MB)];
  expect(await importLocalFiles(two, { mode: "separate" })).toMatchObject({ ok: 0, failed: 2 });
  expect(document.getElementById("app-toast")?.textContent).toMatch(/^a\.stl exceeds the 10 MB safety limit/);
  expect(answer).not.toHaveBeenCalled();
});

test("separate files are all wanted, though assets may be called like them; of several parts nobody said so", async () => {
  const execute = vi.fn<DesktopBridge["executeLocalFileImport"]>(async () => ({ ok: 1 }) as LocalFileImportResult);
  const desktop = installDesktopBridge({
    prepareLocalFileImport: async () => ({ ticketId: "t1", preflight: {}, sourceCount: 1 }),
    executeLocalFileImport: execute,
  });
  await importLocalFiles([file("a.png")], { mode: "separate" });
  await importLocalFiles([file("a.png")], { mode: "attach" });
  const decisions = execute.mock.calls.map(([, context]) => context?.duplicateDecisions);
  expect(decisions).toEqual([{ [ALL_NEW_CONTENT]: "keep_both" }, {}]);
  desktop.remove();
});

test("of separate files each stands for itself, and what waits for a review is told", async () => {
  answer.mockImplementationOnce(() => Response.json({ error: "disk full" }, { status: 502 }));
  answer.mockImplementationOnce(() => Response.json({ imported: 0, review: 1 }));
  answer.mockImplementationOnce(() => Response.json({ results: [{ status: "duplicate", dupeOfId: "known" }] }));
  const files = ["a.stl", "b.stl", "c.stl", "d.stl"].map((name) => file(name));
  const result = await importLocalFiles(files, { mode: "separate" });
  expect(result).toMatchObject({ ok: 1, review: 1, failed: 1, failure: "disk full", ids: ["d.stl"] });
  expect(result.reusedIds).toEqual(["known"]);
});
