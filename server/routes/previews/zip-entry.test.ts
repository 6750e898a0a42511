/*
 * Exercises the routes that hand out single entries of ZIP archives, over HTTP and with real
 * archives on the disk. Beyond content and headers, some tests watch the buffers and open files of
 * the process, which works because the server runs within the test's own. serveLibrary starts that
 * server; read fetches an entry as an answer, while extract has it written to a file and gives
 * back the path.
 */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createWriteStream, readdirSync, readFileSync, readlinkSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { get } from "node:http";
import { basename, join } from "node:path";
import process, { memoryUsage, platform } from "node:process";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { setTimeout as wait } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { ZipFile } from "yazl";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { changeByte, forgeSize } from "../../../testing/product-package.ts";
import { zip } from "../../../testing/samples.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { registerZipEntryRoutes } from "./zip-entry.ts";

async function serveLibrary(DIRS?: { downloads: string }) {
  const library = openAssetLibrary();
  const address = await serveRoutes((app) =>
    registerZipEntryRoutes(app, { ...library, DIRS: { ...library.DIRS, ...DIRS } }),
  );
  const addressOf = (path: string) => `${address}/api/zip-entry?${new URLSearchParams({ path })}`;
  return {
    ...library,
    addressOf,
    read: (path: string) => fetch(addressOf(path)),
    extract: async (path: string) => {
      const headers = { "Content-Type": "application/json" };
      const request = { method: "POST", headers, body: JSON.stringify({ path }) };
      // The path in the query is a decoy: the one in the body must win.
      return (await fetch(`${address}/api/zip-entry/extract?path=ignored`, request)).json() as Promise<{
        tempPath: string;
        error?: string;
      }>;
    },
  };
}

/** The bytes of all buffers that are still needed: when the others go is up to Node.js. */
function measureBuffers(): number {
  // The flag affects only contexts that are made after it was set, so gc is fetched from a new
  // one.
  setFlagsFromString("--expose-gc");
  const collectGarbage: () => void = runInNewContext("gc");
  collectGarbage();
  collectGarbage(); // waits for what the first has only begun
  return memoryUsage().arrayBuffers;
}

/** Nothing for a file that has been closed meanwhile. */
function linkTarget(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch {
    return undefined;
  }
}

test("an entry is answered as it lies in the archive, with the type of its name", async () => {
  const { DATA_DIR, read } = await serveLibrary();
  // The first entry's name contains the separator :: itself, so the address must be split at the
  // first one.
  const archive = putFile(join(DATA_DIR, "a.zip"), zip({ "in/b::c 100%.STL": "mesh", '图"é.jpeg': "photo" }));
  const mesh = await read(`${archive}::in/b::c 100%.STL`);
  expect(await mesh.text()).toBe("mesh");
  expect(Object.fromEntries(mesh.headers)).toMatchObject({
    "content-type": "model/stl",
    "content-disposition": `inline; filename="b::c 100%.STL"`,
    "content-length": "4",
    "cache-control": "private, max-age=3600",
  });
  const photo = await read(`${archive}::图"é.jpeg`);
  // The route's table has no type for .jpeg, hence the general one. In the plain file name, 图 and
  // the quote become an underscore each, while the second form carries them whole: 图 as its UTF-8
  // bytes E5 9B BE, the quote as 22.
  expect(photo.headers.get("content-type")).toBe("application/octet-stream");
  expect(photo.headers.get("content-disposition")).toBe(
    `inline; filename="__é.jpeg"; filename*=UTF-8''%E5%9B%BE%22%C3%A9.jpeg`,
  );
});

test("an archive that was written anew is read anew", async () => {
  const { DATA_DIR, read } = await serveLibrary();
  const archive = putFile(join(DATA_DIR, "a.zip"), zip({ "a.txt": "old" }));
  expect(await (await read(`${archive}::a.txt`)).text()).toBe("old");
  writeFileSync(archive, zip({ "b.txt": "", "a.txt": "newer" }));
  // The new archive gets a time long past, so a cache that looks only for newer files would miss
  // the change.
  utimesSync(archive, 1, 1);
  expect(await (await read(`${archive}::a.txt`)).text()).toBe("newer");
});

test("a small archive with a huge picture is read no faster than somebody takes it", async () => {
  const { DATA_DIR, read } = await serveLibrary();
  const MIB = 1024 * 1024;
  const pack = new ZipFile();
  const piece = Buffer.alloc(MIB);
  pack.addReadStream(Readable.from(Array(160).fill(piece)), "huge.png");
  pack.end();
  const archive = join(DATA_DIR, "a.zip");
  await pipeline(pack.outputStream, createWriteStream(archive));
  const answer = await read(`${archive}::huge.png`);
  const before = measureBuffers();
  let [held, restingFor] = [0, 0];
  // Nobody reads the body yet, so the server can go on until its buffers make it wait. Five
  // measurements in a row without a new high, at least 20 ms apart, count as the end of that.
  while (restingFor < 5) {
    await wait(20);
    const now = measureBuffers() - before;
    restingFor = now > held ? 0 : restingFor + 1;
    held = Math.max(held, now);
  }
  let bytes = 0;
  for await (const piece of answer.body!) bytes += piece.length;
  expect(bytes).toBe(160 * MIB);
  // Half of the entry: were it unpacked regardless of the reader, far more of it would be held.
  expect(held).toBeLessThan(80 * MIB);
});

test.runIf(platform === "linux")("whoever leaves before an entry has come leaves no archive open", async () => {
  const { DATA_DIR, addressOf } = await serveLibrary();
  const archive = putFile(join(DATA_DIR, "a.zip"), zip({ "a.png": Buffer.alloc(64 * 1024 * 1024) }));
  const warnings: Error[] = [];
  const note = (warning: Error) => warnings.push(warning);
  process.on("warning", note);
  for (let visitor = 0; visitor < 8; visitor++) {
    // Destroying a request that has no answer yet emits an error, which would be thrown if nobody
    // listened.
    const request = get(addressOf(`${archive}::a.png`)).on("error", () => {});
    await once(request, "finish");
    request.destroy();
  }
  const openFiles = () => readdirSync("/proc/self/fd").map((file) => linkTarget(`/proc/self/fd/${file}`));
  await expect.poll(openFiles).not.toContain(archive);
  process.off("warning", note);
  expect(warnings).toEqual([]); // what is forgotten is closed some time, too, but Node complains
});

test("an entry that isn't what the archive says is never taken for whole", async () => {
  const { DATA_DIR, read } = await serveLibrary();
  const MIB = 1024 * 1024;
  // Random bytes don't compress, so the entry comes in many pieces, and its end lies far behind
  // the first.
  const large = zip({ "a.png": randomBytes(4 * MIB) });
  const small = putFile(
    join(DATA_DIR, "small.zip"),
    changeByte(zip({ "a.png": "picture" }, { stored: true }), "a.png"),
  );
  // An entry this small has been read whole before the headers go out, so the damage can still
  // become a 500.
  expect((await read(`${small}::a.png`)).status).toBe(500);
  for (const bytes of [3 * MIB, 5 * MIB]) {
    const archive = putFile(join(DATA_DIR, `${bytes}.zip`), forgeSize(large, "a.png", bytes));
    const answer = await read(`${archive}::a.png`);
    // The 200 is out before the size proves wrong, 3 MiB being too little and 5 MiB too much for
    // the real 4. All that is left is to break the connection, which makes blob() reject.
    const outcome = await answer.blob().then(
      () => "whole",
      () => "broken off",
    );
    expect([bytes, answer.status, outcome]).toEqual([bytes, 200, "broken off"]);
  }
});

test("archives outside of the library are refused, those in moved downloads are not", async () => {
  const downloads = createTestFolder();
  const { DATA_DIR, read } = await serveLibrary({ downloads });
  const entry = zip({ "a.txt": "a" });
  // The third address begins with the same text as DATA_DIR but names a folder beside it, and the
  // fourth leaves it through "..": comparing the beginnings of the strings wouldn't do. The last
  // one names a folder as the archive, which can't be read as one.
  const answers = [
    [`${putFile(join(downloads, "a.zip"), entry)}::a.txt`, 200],
    [`${putFile(join(createTestFolder(), "a.zip"), entry)}::a.txt`, 403],
    [`${DATA_DIR}-old/a.zip::a.txt`, 403],
    [`${DATA_DIR}/../a.zip::a.txt`, 403],
    [join(downloads, "a.zip"), 400],
    [`${DATA_DIR}/gone.zip::a.txt`, 404],
    [`${downloads}/a.zip::`, 404],
    [`${DATA_DIR}::a.txt`, 500],
  ] as const;
  for (const [path, status] of answers) expect([path, (await read(path)).status]).toEqual([path, status]);
});

test("entries of one name are dragged out as files of their own, each always from the same place", async () => {
  const { DATA_DIR, extract } = await serveLibrary();
  const name = `${basename(DATA_DIR)}.stl`;
  const archive = putFile(join(DATA_DIR, "a.zip"), zip({ [`left/${name}`]: "left", [`right/${name}`]: "right" }));
  const paths: string[] = [];
  for (const side of ["left", "right", "left", "right"]) {
    const { tempPath } = await extract(`${archive}::${side}/${name}`);
    expect(basename(tempPath)).toBe(name);
    expect(readFileSync(tempPath, "utf8")).toBe(side);
    paths.push(tempPath);
  }
  expect(paths.slice(2)).toEqual(paths.slice(0, 2));
  // Writing the right one afterwards must not have touched the file of the left one.
  expect(readFileSync(paths[0]!, "utf8")).toBe("left");
  // Each path is listed twice, and force lets the second removal find nothing.
  for (const path of paths) rmSync(path, { force: true });
  expect(await extract(`${archive}::gone.stl`)).toEqual({ error: "Entry not found" });
});
