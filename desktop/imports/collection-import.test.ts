import { join } from "node:path";
import { expect, test } from "vitest";
import { attachFile } from "../../server/assets/files/file-attachment.ts";
import { createFolderImportJobs, type FolderImportJob } from "../../server/imports/folder/folder-import-jobs.ts";
import { createImportRunStore } from "../../server/imports/import-run-store.ts";
import { createWatchFolderService } from "../../server/imports/watch/watch-folder-service.ts";
import { registerImportJobRoutes } from "../../server/routes/imports/import-jobs.ts";
import { registerScanAndImportRoute } from "../../server/routes/imports/scan-and-import.ts";
import { registerScanPreviewRoute } from "../../server/routes/imports/scan-preview.ts";
import { openAssetLibrary, serveToCaller } from "../../testing/asset-library.ts";
import { createTestFolder, putOldFile } from "../../testing/folders.ts";
import { zip } from "../../testing/samples.ts";
import { waitForImportJob } from "./import-job.ts";
import type { LocalApi } from "./local-api.ts";
import { importWatchedBatch } from "./watched-batch.ts";

type Files = Record<string, string | Buffer>;
type Texts = Record<string, string>;

const IMPORTED = "imported";
const SAME_NAME = "same_name_different_content";
const COPY = "content_match";

/** A library, and two folders in which each project has a folder of its own. */
async function openCollection(first: Files, second: Files) {
  const library = openAssetLibrary();
  const { db } = library;
  const context = { ...library, importRunStore: createImportRunStore(db), folderImportJobs: createFolderImportJobs() };
  const ask = await serveToCaller((app) => {
    registerImportJobRoutes(app, context);
    registerScanPreviewRoute(app, context);
    registerScanAndImportRoute(app, context);
  });
  const localApiJson = async (method: string, path: string, body?: object) =>
    (await ask(`${method} ${path}`, body)).body;
  const localApi = { localApiJson: localApiJson as LocalApi["localApiJson"] };
  const folder = createTestFolder();
  const folders = Object.entries({ first, second }).map(([name, files]) => {
    for (const [path, content] of Object.entries(files)) putOldFile(join(folder, name, path), content);
    return join(folder, name);
  });
  return { library, first: folders[0]!, second: folders[1]!, planFolder, importFolder, watch };

  /** Answers what an import would do with each unit. */
  async function planFolder(folderPath: string, more: object = {}): Promise<string[]> {
    const plan = (await ask("POST /api/scan-preview", { folderPath, ...more })).body;
    return plan.files.map(({ decision, reason }: Texts) => reason ?? (decision === "create" ? IMPORTED : decision));
  }

  /** Answers what became of each unit. */
  async function importFolder(folderPath: string, more: object = {}) {
    const { jobId } = (await ask("POST /api/scan-and-import", { folderPath, confirmed: true, ...more })).body;
    const { job } = (await waitForImportJob(localApi, jobId, { timeoutMs: Number.POSITIVE_INFINITY, pollMs: 10 })) as {
      job: FolderImportJob;
    };
    return { jobId, outcomes: job.files!.map(({ status, reason }) => reason ?? status) };
  }

  /** Watches a folder until its files have been handed over, and answers how many assets they made. */
  async function watch(folderPath: string) {
    const before = countAssets();
    const service = createWatchFolderService({
      statePath: join(createTestFolder(), "watch-folders.json"),
      onBatch: (batch) => importWatchedBatch(batch, { ...localApi, folders: { temp: folder, data: folder } }),
    });
    await service.add(folderPath);
    await service.poll();
    await service.poll();
    expect(service.list()).toMatchObject([{ status: "watching", lastError: null }]);
    return countAssets() - before;
  }

  function countAssets() {
    return Number(db.prepare("SELECT count(*) FROM models").pluck().get());
  }
}

/** What becomes of the second when the first has come before: in the same import, in an earlier one, and by itself. */
const pairs: { what: string; first: Files; second: Files; note?: string; together: string; later: string }[] = [
  {
    what: "figures of one name by two studios",
    first: { "Witch/body.stl": "one witch" },
    second: { "Witch/body.stl": "another witch" },
    ...{ together: IMPORTED, later: SAME_NAME },
  },
  {
    what: "figures with the same licence and base",
    first: { "Witch/License.txt": "free", "Witch/base.stl": "base", "Witch/body.stl": "a witch" },
    second: { "Ghoul/License.txt": "free", "Ghoul/base.stl": "base", "Ghoul/body.stl": "a ghoul, eating" },
    ...{ together: IMPORTED, later: IMPORTED },
  },
  {
    what: "a large and a small version on the same base",
    first: { "Knight large/a base.stl": "base", "Knight large/knight.stl": "knight 200 %" },
    second: { "Knight small/a base.stl": "base", "Knight small/knight.stl": "knight 050 %" },
    ...{ together: IMPORTED, later: IMPORTED },
  },
  {
    what: "a project that the library holds with an added note",
    first: { "Vase/a.stl": "vase", "Vase/b.stl": "its foot" },
    second: { "Vase/a.stl": "vase", "Vase/b.stl": "its foot" },
    note: "Print it slowly.",
    ...{ together: COPY, later: COPY },
  },
  {
    what: "a project that has a file more than the library's",
    first: { "Vase/a.stl": "vase", "Vase/b.stl": "its foot" },
    second: { "Vase/a.stl": "vase", "Vase/b.stl": "its foot", "Vase/c.txt": "Print it slowly." },
    ...{ together: IMPORTED, later: SAME_NAME },
  },
  {
    what: "a project in which a hole was moved",
    first: { "Clamp/a.txt": "notes", "Clamp/body.stl": "the whole body", "Clamp/lid.stl": "hole at 10" },
    second: { "Clamp/a.txt": "notes", "Clamp/body.stl": "the whole body", "Clamp/lid.stl": "hole at 12" },
    ...{ together: IMPORTED, later: SAME_NAME },
  },
  {
    what: "a copy of a project under another name",
    first: { "Vase/a.stl": "vase", "Vase/b.stl": "its foot" },
    second: { "Backup of the vase/a.stl": "vase", "Backup of the vase/b.stl": "its foot" },
    ...{ together: COPY, later: COPY },
  },
  {
    what: "downloads that the browser has numbered",
    first: { "files.zip": zip({ "a.stl": "one" }) },
    second: { "files (1).zip": zip({ "a.stl": "two" }) },
    ...{ together: IMPORTED, later: SAME_NAME },
  },
  {
    what: "the same file twice",
    first: { "Ring.stl": "ring" },
    second: { "Ring (1).stl": "ring" },
    ...{ together: COPY, later: COPY },
  },
];
for (const { what, first, second, note, together, later } of pairs) {
  const addNote = ({ library }: Awaited<ReturnType<typeof openCollection>>) => {
    const assetId = library.db.prepare<[], string>("SELECT id FROM models").pluck().get()!;
    if (note) attachFile(library, assetId, { filename: "note.txt", content: Buffer.from(note) });
  };

  test(`${what}: ${together} in one import, ${later} against the library`, async () => {
    const chosen = await openCollection(first, second);
    const selection = { selectionId: what };
    expect(await chosen.planFolder(chosen.first, selection)).toEqual([IMPORTED]);
    expect(await chosen.planFolder(chosen.second, selection)).toEqual([together]);
    const { jobId, outcomes } = await chosen.importFolder(chosen.first);
    expect(outcomes).toEqual([IMPORTED]);
    addNote(chosen);
    expect((await chosen.importFolder(chosen.second, { sameImportRunIds: [jobId] })).outcomes).toEqual([together]);

    const known = await openCollection(first, second);
    await known.importFolder(known.first);
    addNote(known);
    expect(await known.planFolder(known.second)).toEqual([later]);
    expect((await known.importFolder(known.second)).outcomes).toEqual([later]);
  });

  const comesIn = later !== COPY;
  test(`${what}: a watched folder ${comesIn ? "brings the second in, once" : "leaves the second out"}`, async () => {
    const collection = await openCollection(first, second);
    expect(await collection.watch(collection.first)).toBe(1);
    addNote(collection);
    expect(await collection.watch(collection.second)).toBe(comesIn ? 1 : 0);
    expect(await collection.watch(collection.second)).toBe(0);
  });
}
