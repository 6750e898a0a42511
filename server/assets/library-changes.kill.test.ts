import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import type { Database } from "better-sqlite3";
import { expect, onTestFinished, test, vi } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { createLibraryFolder, createTestFolder, putFile } from "../../testing/folders.ts";
import { findFreePort } from "../../testing/free-port.ts";
import { killAtRandomMoments } from "../../testing/kill-harness.ts";
import { libraryOptions, openTestLibrary } from "../../testing/library.ts";
import { png } from "../../testing/samples.ts";
import { type ModelRow, rowToModel, type ThinAssetRecord } from "../db/asset-record.ts";
import { openLibrary } from "../db/library.ts";
import { createSidecarWriter } from "../db/metadata-sidecar.ts";
import { rebuildFromSidecars, reconcileDatabaseIndexes } from "../db/rebuild-index.ts";
import { findFileOfRow, findFileToRead } from "../files/asset-files.ts";
import { listFileRows } from "./files/file-rows.ts";
import { renewSidecars } from "./maintenance/outdated-sidecars.ts";

const LINES = 200;

const START = `
  import { mkdirSync, readdirSync, writeFileSync, writeSync } from "node:fs";

  console.log = console.warn = () => {};
  const { startServer } = await import("./dist/server/server.js");
  const [, dataDir, port, seed, picture] = process.argv;
  const { address, stop } = await startServer({ port: Number(port), dataDir, noAutoOpen: "1" });
`;

/** What the next start leaves is looked at, once its daily backup is whole. */
const START_AND_END = `${START}
  const isWhole = (names) => names.some((name) => /_\\d{8}.db$/.test(name)) && names.every((name) => name.endsWith(".db"));
  while (!isWhole(readdirSync(dataDir + "/backups"))) await new Promise((done) => setTimeout(done, 10));
  await stop();
  process.exit();
`;

/**
 * Several callers change the same assets for ever. Each file holds one line many times over, which names its asset, or is
 * a picture. Told are new assets, and the beginning and the end of whatever gives an asset a file or takes files from it.
 */
const CHANGE_FOR_EVER = `${START}

  let state = Number(seed) + process.pid;
  const random = (below) => {
    state = (state * 48271) % 2147483647;
    return state % below;
  };
  const pick = (list) => list[random(list.length)];
  const tell = (...words) => writeSync(1, words.join(" ") + "\\n");
  let steps = 0;
  const during = async (what, work) => {
    const step = ++steps;
    tell("begin", step, what);
    if (await work()) tell("end", step);
  };
  const ask = async (request, body) => {
    const [method, path] = request.split(" ");
    const headers = { "Content-Type": "application/json" };
    const response = await fetch(address + path, { method, headers, body: body && JSON.stringify(body) });
    const answer = await response.json();
    if (response.status >= 500) tell("failed", request, JSON.stringify(answer));
    return response.ok ? answer : null;
  };
  const newName = () => "f" + process.pid + "-" + random(1e9) + ".txt";
  const dataOf = (id) => Buffer.from((id + " " + random(1e9) + "\\n").repeat(${LINES})).toString("base64");
  const fileOf = async (id) => pick((await ask("GET /api/models/" + id + "/files?includeVersions=1"))?.files ?? []);

  const take = (from, request, body) =>
    during("take " + from, async () => {
      await ask(request, body);
      return true;
    });

  const welcome = (id) => {
    tell("new", id);
    live.push(id);
  };
  const newPicture = () => Buffer.concat([Buffer.from(picture, "base64"), Buffer.from(newName())]).toString("base64");

  const changes = {
    async create() {
      welcome((await ask("POST /api/upload-file", { filename: newName(), data: dataOf("new") })).id);
    },
    async createPicture() {
      welcome((await ask("POST /api/upload-file", { filename: newName() + ".png", data: newPicture() })).id);
    },
    async uploadMany() {
      const files = [1, 2, 3].map(() => ({ filename: newName(), data: dataOf("new") }));
      welcome((await ask("POST /api/assets/import", { mode: "attach", files })).model.id);
    },
    async importFolder() {
      const folderPath = dataDir + "/../import-" + newName();
      for (const project of [1, 2, 3]) {
        const folder = folderPath + "/" + newName() + "/parts";
        mkdirSync(folder, { recursive: true });
        for (const name of ["a.txt", "b.txt"]) writeFileSync(folder + "/" + name, Buffer.from(dataOf("new"), "base64"));
      }
      const { jobId } = await ask("POST /api/scan-and-import", { folderPath, confirmed: true });
      for (let job; job?.status !== "done"; ) {
        job = await ask("GET /api/jobs/" + jobId);
        if (job.status === "done") for (const { id } of job.files) welcome(id);
      }
    },
    backUp: () => fetch(address + "/api/backup/now", { method: "POST" }), // fails twice in a second
    async upload(id) {
      const filename = newName();
      const way = pick(["upload", "upload-any"]);
      const body = { filename, data: dataOf(id) };
      await during("give " + id + " " + filename, () => ask("POST /api/models/" + id + "/" + way, body));
    },
    async addVersion(id) {
      const file = await fileOf(id);
      if (file) await ask("POST /api/models/" + id + "/files/" + file.id + "/versions", { data: dataOf(id) });
    },
    async revert(id) {
      const file = await fileOf(id);
      if (file) await ask("POST /api/assets/" + id + "/revert/" + file.id);
    },
    async editText(id) {
      const asset = await ask("GET /api/models/" + id);
      const file = pick(asset?.files ?? []);
      if (!file?.localName) return;
      const relPath = asset.folder ? asset.folder + "/" + file.localName : file.localName;
      const content = Buffer.from(dataOf(id), "base64").toString();
      await ask("PUT /api/models/" + id + "/file-content", { relPath, content });
    },
    async deleteFile(id) {
      const file = await fileOf(id);
      const request = "DELETE /api/models/" + id + "/files/" + file?.id + "?deleteDisk=1";
      if (file) await take(id, request);
    },
    edit: (id) => ask("PATCH /api/models/" + id, { name: "Asset " + random(1e9), tags: ["t" + random(9)] }),
    cover: (id) => ask("PATCH /api/models/" + id + "/cover", { coverDataUrl: "data:image/png;base64," + dataOf(id) }),
    async move(id) {
      const { id: collectionId } = await ask("POST /api/collections", { name: "c" });
      await ask("POST /api/batch", { action: "move", ids: [id, pick(live)], collectionId });
      await ask("DELETE /api/collections/" + collectionId);
    },
    trash: (id) => ask("DELETE /api/models/" + id),
    trashMany: (id) => ask("POST /api/batch", { action: "delete", ids: [id, pick(live)] }),
    restore: (id) => ask("POST /api/trash/" + id + "/restore"),
    purge: (id) => take(id, "DELETE /api/trash/" + id),
    purgeMany: (id) => take(id, "POST /api/batch", { action: "purge", ids: [id] }),
    emptyTrash: () => random(10) === 0 && take("all", "DELETE /api/trash"),
  };

  const listed = [...(await ask("GET /api/models?limit=500")).models, ...(await ask("GET /api/trash"))];
  const live = listed.map(({ id }) => id);
  const call = async () => {
    for (;;) await changes[pick(Object.keys(changes))](pick(live) ?? "none");
  };
  tell("started");
  await Promise.all(Array.from({ length: 8 }, call));
`;

test("whatever is cut off, the next start finds whole assets, and nothing that belongs to nobody", async () => {
  const { dataDir, dirs } = createLibraryFolder();
  const usersFolder = createTestFolder();
  putFile(join(usersFolder, "own.txt"), "the user's own");
  const log = vi.spyOn(console, "log").mockReturnValue();
  onTestFinished(() => log.mockRestore());
  await withLibrary((db) => addImports(db, "first"));
  const args = [dataDir, String(await findFreePort()), process.env.PLIVORA_KILL_SEED ?? "1", png().toString("base64")];

  await killAtRandomMoments({
    script: CHANGE_FOR_EVER,
    args,
    longestMs: 1500,
    check({ round, output }) {
      execFileSync(process.execPath, ["--eval", START_AND_END, "--", ...args]);
      return withLibrary(async (db) => {
        expect(output).not.toMatch(/^failed/m);
        const assets = db
          .prepare<[], ModelRow>("SELECT * FROM models")
          .all()
          .map((row) => rowToModel(row));
        expect(findMissing(assets, output)).toEqual([]);
        expect(reconcileDatabaseIndexes(db)).toBe(0);
        checkFiles(db, assets);
        await renewSidecars({ db, DIRS: dirs, writeMetadata: createSidecarWriter(db, dirs) });
        await checkSidecars(assets);
        addImports(db, `round-${round}`);
      });
    },
  });

  async function withLibrary(use: (db: Database) => unknown): Promise<void> {
    const db = await openLibrary(libraryOptions(dataDir));
    try {
      await use(db);
    } finally {
      db.close();
    }
  }

  /** Assets as folder imports make them: one by itself, two that share a folder, and one indexed in place. */
  function addImports(db: Database, name: string): void {
    const folders = { [name]: name, [`${name}-1`]: `${name}-kit`, [`${name}-2`]: `${name}-kit` };
    for (const [id, folder] of Object.entries(folders)) {
      const localName = `${id}.txt`;
      addAsset(db, { id, folder, files: [{ name: localName, localName, downloaded: true }] });
      db.prepare("UPDATE model_files SET localName = ? WHERE modelId = ?").run(join(folder, localName), id);
      putFile(join(dirs.downloads, folder, localName), `${id} 0\n`.repeat(LINES));
    }
    addAsset(db, { id: `${name}-indexed`, folder: usersFolder, files: [{ name: "own.txt", downloaded: false }] });
  }

  /** Every file that the library lists is there, whole, and its asset's; every file that is there is listed. */
  function checkFiles(db: Database, assets: readonly ThinAssetRecord[]): void {
    const listed = new Set<string>();
    for (const asset of assets) {
      const rows = listFileRows(db, asset.id).filter((row) => row.downloaded);
      const paths = [
        ...asset.files.map((entry) => findFileToRead(dirs, asset, entry)),
        ...rows.map((row) => findFileOfRow(dirs, asset, row)),
      ];
      for (const path of paths) {
        if (!path) throw new Error(`${asset.id} has lost one of ${JSON.stringify([asset.files, rows])}`);
        listed.add(path);
        if (path.startsWith(usersFolder) || path.endsWith(".png")) continue;
        const text = readFileSync(path, "utf8");
        const line = text.slice(0, text.indexOf("\n") + 1);
        expect([asset.id, "new"], path).toContain(line.split(" ")[0]);
        expect(text === line.repeat(LINES), path).toBe(true);
      }
    }
    expect(listFiles(dirs.downloads).filter((path) => !listed.has(path))).toEqual([]);
    const isOfAsset = (path: string) => assets.some(({ id }) => basename(path).startsWith(id));
    expect(listFiles(dirs.covers).filter((path) => !isOfAsset(path))).toEqual([]);
    expect(readFileSync(join(usersFolder, "own.txt"), "utf8")).toBe("the user's own");
  }

  async function checkSidecars(assets: readonly ThinAssetRecord[]): Promise<void> {
    const ids = listFiles(dirs.metadata).map((path) => basename(path, ".json"));
    expect(ids.sort()).toEqual(assets.map(({ id }) => id).sort());
    const rebuilt = await rebuildFromSidecars(openTestLibrary(), dirs.metadata);
    expect(rebuilt).toEqual({ rebuilt: ids.length, preserved: 0, errors: 0, total: ids.length });
  }
}, 3_600_000);

/** New assets that are gone, and files of an asset that it doesn't list, though nobody can have taken them since. */
function findMissing(assets: readonly ThinAssetRecord[], output: string): string[] {
  const lines = output.split("\n");
  const steps = lines.flatMap((line, begin) => {
    const [, number, kind, id, name] = /^begin (\d+) (give|take) (\S+) ?(.*)$/.exec(line) ?? [];
    const end = lines.indexOf(`end ${number}`);
    return kind ? [{ kind, id, name, begin, end: end < 0 ? Number.POSITIVE_INFINITY : end }] : [];
  });
  const takes = steps.filter(({ kind }) => kind === "take");
  const isTaken = (id: string | undefined, since: number) =>
    takes.some((take) => take.end > since && [id, "all"].includes(take.id));
  const isThere = (id: string) => assets.some((asset) => asset.id === id);
  const lost = lines.flatMap((line, at) => {
    const [, id] = /^new (\S+)$/.exec(line) ?? [];
    return id && !isTaken(id, at) && !isThere(id) ? [id] : [];
  });
  const kept = steps.filter(
    (give) => give.kind === "give" && give.end < Number.POSITIVE_INFINITY && !isTaken(give.id, give.begin),
  );
  const isListed = (id?: string, name?: string) =>
    assets.some((asset) => asset.id === id && asset.files.some((file) => file.name === name));
  return [...lost, ...kept.filter(({ id, name }) => !isListed(id, name)).map(({ id, name }) => `${id} ${name}`)];
}

function listFiles(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
}
