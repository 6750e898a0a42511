import files from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { replaceCalls } from "../../../testing/system-calls.ts";
import { addNeighbourRecord, type CatalogRecord, createLocalImportCatalog } from "../import-dedup-policy.ts";
import { findHolder } from "./held-content.ts";

test("a figure is found among many on the same base, and not each pair of them is looked up on the disk", async () => {
  const FIGURES = 60;
  const stat = vi.fn(files.stat);
  replaceCalls(files, { stat });
  const folder = createTestFolder();
  const figures: CatalogRecord[] = [];
  const find = (filePaths: readonly string[]) => findHolder({ downloads: folder }, filePaths, figures);
  const putFigure = (name: string, body: string) =>
    Object.entries({ "a licence.txt": "free", "body.stl": body, "the large base.stl": "base".repeat(100) }).map(
      ([file, content]) => putFile(join(folder, name, file), content),
    );
  for (let number = 100; number < 100 + FIGURES; number++) {
    const previewFilePaths = putFigure(`Figure ${number}`, `body ${number}`);
    expect(await find(previewFilePaths)).toBeNull();
    figures.push(addNeighbourRecord(createLocalImportCatalog(), { id: `${number}`, previewFilePaths })!);
  }
  const pairs = (FIGURES * (FIGURES - 1)) / 2;
  expect(stat).toHaveBeenCalled();
  expect(stat.mock.calls.length).toBeLessThan(pairs);
  expect(await find(putFigure("Copy", "body 130"))).toMatchObject({ id: "130" });
});
