import { beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../shell/app-context.ts";
import type { Asset } from "../shell/assets/library-records.ts";
import { downloadMissingFile, initLibraryActions, trackHistory } from "./library-actions.ts";

const asset = (id: string, more: Partial<Asset> = {}): Asset => ({ id, name: id, tags: [], ...more });
const ask = vi.fn(async (_path: string, _options?: RequestInit) => Response.json({ success: false }));
const open = vi.fn();

beforeEach(() => {
  vi.clearAllMocks();
  vi.stubGlobal("fetch", ask);
  vi.stubGlobal("open", open);
});

test("what the server can't download is looked for at its source, and only web pages are opened", async () => {
  const files = [{ name: "a.stl", url: "https://files.test/a.stl" }];
  await downloadMissingFile(asset("a", { files, sourceUrl: "https://site.test/a" }));
  expect(ask).toHaveBeenCalledTimes(1);
  await downloadMissingFile(asset("b", { sourceUrl: "javascript:alert(1)" }));
  expect(open.mock.calls).toEqual([["https://site.test/a", "_blank", "noopener"]]);
  expect(document.getElementById("app-toast")?.textContent).toBe("No downloadable file");
});

test("opening an asset again moves it to the front of the history, which keeps 200", () => {
  let history = Array.from({ length: 200 }, (_, index) => `a${index}`);
  const setBrowseHistory = (ids: string[]) => {
    history = ids;
  };
  initLibraryActions({ ...standBy, getBrowseHistory: () => history, setBrowseHistory });
  trackHistory("a5");
  trackHistory("new");
  expect([history.length, history.slice(0, 3), history.at(-1)]).toEqual([200, ["new", "a5", "a0"], "a198"]);
  expect(JSON.parse(localStorage.getItem("qb_history") ?? "")).toEqual(history);
});
