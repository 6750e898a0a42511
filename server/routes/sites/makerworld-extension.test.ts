/*
 * Runs the extension's routes against a played MakerWorld cloud and picture host, with a library
 * on disk and in a database behind them. The cloud and its answers are set up once and shared by
 * all tests, while openExtension gives a test its own library, secret store and sign-in. A test
 * then sends requests as a caller would and looks at the replies, the downloads folder, the
 * accounts file and the tables. Since the cloud is shared, an answer that a test bends has to be
 * used up or put back before the next one.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { RequestHandler } from "express";
import { expect, onTestFinished, test, vi } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { putFile } from "../../../testing/folders.ts";
import { MAKERWORLD_CODE, MAKERWORLD_PASSWORD, playMakerWorld } from "../../../testing/makerworld.ts";
import { breakOff, openOutsideWorld } from "../../../testing/outside-world.ts";
import { png } from "../../../testing/samples.ts";
import { createSecretStore } from "../../core/secret-store.ts";
import { createImportRunStore } from "../../imports/import-run-store.ts";
import { createMakerworldExtensionRouter } from "./makerworld-extension.ts";

/** How every token of the cloud begins, which nobody may see. */
const TOKEN = "token-of-";
const outside = await openOutsideWorld();
const cloud = playMakerWorld(outside);
/**
 * All four profiles show the same picture, which the design lists as well. The grab below expects
 * it on disk just once, as image_1.png.
 */
const instances = [1, 2, 3, 4].map((id) => ({ profileId: id, title: "p", pictures: ["https://cdn.example/p.png"] }));
/**
 * The cover's address has an upper-case ending and a query, and still has to become cover.png. The
 * picture lost.png gets no route below, so it must be passed over without using up a number.
 */
const dragon = {
  title: "Dragon 龙",
  tags: ["beast"],
  coverUrl: "https://cdn.example/c.PNG?x=1",
  designExtension: {
    design_pictures: [{ url: "https://cdn.example/lost.png" }, { url: "https://cdn.example/p.png" }],
  },
};
for (const region of ["global", "china"] as const) cloud.change(region, 5, { ...dragon, instances });
// Design 7 has just the profile that is cut off, so nothing of it can be saved. Design 8 has just
// the profile with the long name.
cloud.change("global", 7, { instances: [{ profileId: 3 }] });
cloud.change("global", 8, { instances: [{ profileId: 8 }] });
// 1 and 2 have names that look the same when they are cleaned, 3 is cut off, 4 has no file
const answerProfile: RequestHandler = ({ params: { id } }, res) => {
  // The name for 8 has 200 characters before its ending. Profile 3 has no entry, so its reply
  // carries an address without a name.
  const filename = { 1: "龙.3mf", 2: "虎.3mf", 8: `${"long".repeat(50)}.3mf` }[String(id)];
  res.json(id === "4" ? {} : { filename, url: `https://cdn.example/${id === "3" ? "cut" : `profile-${id}`}` });
};
// This answer has to outlast a single request, because it stands in for the profile service in all
// the tests.
cloud.refuse("profile", answerProfile, { times: Number.POSITIVE_INFINITY });
const cdn = outside.host("cdn.example");
for (const path of ["/c.PNG", "/p.png"]) cdn.get(path, (_req, res) => void res.end(png()));
// The content is "profile 1" or "profile 2", nine bytes each, which is the size 9 that the tests
// expect.
cdn.get("/profile-:id", ({ params }, res) => void res.end(`profile ${params.id}`));
// A length of 1000 is announced but the connection ends after "half", so the download can be known
// as incomplete.
cdn.get("/cut", (_req, res) => breakOff(res.set("Content-Length", "1000"), "half"));

/**
 * The result of the first sign-in isn't checked. A test that wants to start without an account
 * therefore passes a wrong password.
 */
async function openExtension({ password = MAKERWORLD_PASSWORD, region = "global" } = {}) {
  const library = openAssetLibrary();
  const secretStore = createSecretStore({ dataDir: library.DATA_DIR, inMemory: true });
  const importRunStore = createImportRunStore(library.db);
  const readConfig = () => ({ proxy: "" });
  const ctx = { ...library, secretStore, importRunStore, readConfig };
  const ask = await serveToCaller((app) => app.use(createMakerworldExtensionRouter(ctx)));
  // The blanks around the address are there on purpose, as the route has to trim them. What a test
  // gives in own replaces the defaults, so it names just the field that it changes.
  const signIn = (own: object) => ask("POST /api/auth/login", { email: " ann@example.com ", password, region, ...own });
  await signIn({});
  const loggedIn = async () => {
    const { china, global } = (await ask("GET /api/auth/status")).body;
    return [china.loggedIn, global.loggedIn];
  };
  // Just the entry of the folder .unfinished is hidden. A file left inside it would have a longer
  // path and would still show up in the list.
  const listFiles = () =>
    readdirSync(library.DIRS.downloads, { recursive: true }).filter((name) => name !== ".unfinished");
  return { ...ctx, ask, signIn, loggedIn, listFiles, accountsPath: join(library.DATA_DIR, "auth.json") };
}

test("one signs in with a password and a code, and keeps the account until the code is on its way", async () => {
  const { ask, signIn, loggedIn, accountsPath } = await openExtension();
  expect(await loggedIn()).toEqual([false, true]);
  expect((await signIn({ password: "wrong" })).body.code).toBe("MAKERWORLD_LOGIN_FAILED");
  // Here the connection breaks, which must be told apart from a wrong password by its own error
  // code.
  cloud.refuse("login", (_req, res) => void res.destroy());
  expect((await signIn({})).body.code).toBe("MAKERWORLD_LOGIN_REQUEST_FAILED");
  expect((await ask("POST /api/auth/verify", { code: "1" })).body.code).toBe("MAKERWORLD_LOGIN_NOT_STARTED");
  cloud.cautiousAccounts.add("ann@example.com");
  // The set belongs to the shared cloud. Without clearing it, later sign-ins of this address would
  // ask for a code, too.
  onTestFinished(() => cloud.cautiousAccounts.clear());
  // The code can't be sent this time, so the sign-in fails and the account from before has to
  // stay.
  cloud.refuse("emailCode", "busy");
  expect((await signIn({})).status).toBe(502);
  expect(await loggedIn()).toEqual([false, true]);
  expect((await signIn({})).body).toEqual({ success: true, needsCode: true });
  // Now the code is on its way, and the former account is gone until the code is confirmed.
  expect(await loggedIn()).toEqual([false, false]);
  expect((await ask("POST /api/auth/verify", { code: "1" })).body.code).toBe("MAKERWORLD_CODE_INVALID");
  // A wrong code doesn't end the sign-in that is under way: the right one is still taken
  // afterwards, blanks around it included.
  expect((await ask("POST /api/auth/verify", { code: ` ${MAKERWORLD_CODE} ` })).body).toEqual({ success: true });
  expect(await loggedIn()).toEqual([false, true]);
  expect(readFileSync(accountsPath, "utf8")).not.toContain(TOKEN);
});

test("an older file gives up its tokens, and no region loses its account with the other", async () => {
  const { ask, signIn, loggedIn, accountsPath } = await openExtension({ password: "wrong" });
  // This is the older form, one account at the top level with its token beside it. Asking for the
  // status is enough to rewrite it by region and without the token.
  writeFileSync(accountsPath, JSON.stringify({ email: "ann@example.com", region: "china", accessToken: TOKEN }));
  expect(await loggedIn()).toEqual([true, false]);
  expect(JSON.parse(readFileSync(accountsPath, "utf8"))).toEqual({
    china: { email: "ann@example.com", region: "china" },
  });
  await signIn({ password: MAKERWORLD_PASSWORD });
  // China is still signed in though the file no longer holds its token, so the token was moved and
  // not dropped.
  expect(await loggedIn()).toEqual([true, true]);
  await ask("DELETE /api/auth/logout", { region: "china" });
  expect(await loggedIn()).toEqual([false, true]);
  // A region that isn't known signs out of both, as the route falls back to the whole list.
  await ask("DELETE /api/auth/logout", { region: "elsewhere" });
  expect(await loggedIn()).toEqual([false, false]);
});

test("tokens of an older file outlive neither a new sign-in nor a sign-out", async () => {
  const { ask, signIn, accountsPath, secretStore } = await openExtension({ password: "wrong" });
  const storedToken = () => secretStore.getSecret("makerworld-extension.global.accessToken");
  const older = JSON.stringify({ global: { email: "ann@example.com", accessToken: "older", refreshToken: "older" } });
  writeFileSync(accountsPath, older);
  await signIn({ password: MAKERWORLD_PASSWORD });
  expect(storedToken()).toContain(TOKEN);
  // The older file is put back after the sign-in, so the sign-out has to deal with a token in the
  // store and another one in the file.
  writeFileSync(accountsPath, older);
  await ask("DELETE /api/auth/logout", { region: "global" });
  expect(storedToken()).toBe("");
});

test("a design comes with its pictures and profiles, once", async () => {
  const { ask, DIRS, events, listFiles, db } = await openExtension();
  const url = "https://makerworld.com/en/models/5-dragon";
  // The spies have to be in place before the first request, so that the search for tokens at the
  // end covers what was logged on the way.
  const log = (["log", "warn", "error"] as const).map((name) => vi.spyOn(console, name));
  const { status, body } = await ask("POST /api/mw/grab", { url });
  expect([status, body]).toMatchObject([
    200,
    {
      filesCount: 2,
      model: { cover: "cover.png", images: ["image_1.png"], source: "makerworld", sourceUrl: url, tags: ["beast"] },
      receipt: { status: "completed", imported: 1 },
    },
  ]);
  // Both names become "_.3mf" when cleaned, so the second gets "_2" before its ending. Profiles 3
  // and 4 are left out, and the import still counts as completed.
  expect(body.model.files).toMatchObject([
    { name: "龙.3mf", localName: "_.3mf", size: 9 },
    { name: "虎.3mf", localName: "__2.3mf", size: 9 },
  ]);
  const folder = join(DIRS.downloads, body.model.folder);
  expect(readdirSync(folder).sort()).toEqual(["_.3mf", "__2.3mf", "cover.png", "image_1.png"]);
  const before = listFiles();
  const again = await ask("POST /api/mw/grab", { url });
  expect(again.body).toMatchObject({ duplicate: true, model: { id: body.model.id }, receipt: { reused: 1 } });
  expect(listFiles()).toEqual(before);
  // The same design with a profile in its address counts as another source. It is imported anew,
  // into a folder with "_1" at its end.
  const otherwise = await ask("POST /api/mw/grab", { url: `${url}#profileId-1` });
  expect(otherwise.body).toMatchObject({ filesCount: 2, model: { folder: `${body.model.folder}_1` } });
  const records = db.prepare("SELECT * FROM import_runs, import_items, audit_log").all();
  expect(JSON.stringify([body, again.body, events, records, log.map((one) => one.mock.calls)])).not.toContain(TOKEN);
  for (const one of log) one.mockRestore();
});

test("profiles join an asset, in its folder and its sidecar, and a second download renews them", async () => {
  const { ask, db, DIRS, getModelById, listFiles } = await openExtension();
  addAsset(db, { id: "a", folder: "mine", files: [{ name: "own.stl", localName: "own.stl", downloaded: true }] });
  putFile(join(DIRS.downloads, "mine", "own.stl"));
  const request = { url: "https://makerworld.com/models/5", dbModelId: "a" };
  // The names hold the design, the profile and the cleaned name: 5, 1 and "_.3mf" give
  // "mw_5_1__.3mf". The profile's number keeps the two apart, so no "_2" is needed.
  const names = ["own.stl", "mw_5_1__.3mf", "mw_5_2__.3mf"];
  // The second round must replace the files and their rows. If it added any, the lists would no
  // longer equal names.
  for (const _time of [1, 2]) {
    const { body } = await ask("POST /api/mw/download", request);
    expect(body).toMatchObject({ success: true, files: [{ size: 9 }, { size: 9 }], receipt: { imported: 1 } });
    expect(getModelById("a")!.files.map(({ localName }) => localName)).toEqual(names);
    expect(readdirSync(join(DIRS.downloads, "mine")).sort()).toEqual([...names].sort());
  }
  const sidecar = JSON.parse(readFileSync(join(DIRS.metadata, "a.json"), "utf8"));
  // The sidecar keeps the path from the downloads folder on, while the model's own rows have the
  // bare file name.
  expect(sidecar.indexSnapshot.files.map((row: { localName: string }) => row.localName)).toContain(
    join("mine", names[1]!),
  );
  expect(listFiles().filter((name) => String(name).endsWith(".part"))).toEqual([]);
});

test("without an asset the profiles lie in the downloads folder", async () => {
  const { ask, DIRS } = await openExtension({ region: "china" });
  cloud.refuse("design", "broken"); // the service is asked again a moment later
  const { body } = await ask("POST /api/mw/download", { url: "https://makerworld.com.cn/zh/models/5" });
  expect(body.receipt).toBeNull();
  expect(readdirSync(DIRS.downloads).sort()).toEqual(["mw_5_1__.3mf", "mw_5_2__.3mf"]);
});

test("a profile with a very long name is still a 3MF file", async () => {
  const { ask } = await openExtension();
  for (const way of ["grab", "download"]) {
    const { body } = await ask(`POST /api/mw/${way}`, { url: "https://makerworld.com/models/8" });
    // A grab answers with a model and a download with bare files. Either way the name is cut to
    // 156 characters plus ".3mf", 160 in all, and the ending survives the cut.
    expect((body.files ?? body.model.files)[0].localName).toMatch(/^.{156}\.3mf$/);
  }
});

/**
 * The first two addresses contain "/models/5" and must fail all the same. The third needs the
 * China account, while the test signs in to the global one.
 */
const refusals: [request: object, status: number, error: string][] = [
  [{ url: "javascript:alert('/models/5')" }, 400, "A valid MakerWorld model URL is required."],
  [{ url: "see /models/5" }, 400, "A valid MakerWorld model URL is required."],
  [{ url: "https://makerworld.com.cn/models/5" }, 401, "Sign in to your MakerWorld China account first."],
  [{ url: "https://makerworld.com/models/404" }, 404, "Unable to load MakerWorld design details."],
  [{ url: "https://makerworld.com/models/202" }, 502, "Unable to load MakerWorld design details."],
  [{ url: "https://makerworld.com/models/7" }, 502, "No MakerWorld files could be downloaded."],
];
test("what can't be fetched leaves nothing", async () => {
  // Status 202 counts as a success in HTTP, but here it comes without a design. Other ids go on to
  // the cloud's usual answer.
  const answerEmpty: RequestHandler = ({ params }, res, next) =>
    void (params.id === "202" ? res.status(202).end() : next());
  cloud.refuse("design", answerEmpty, { times: Number.POSITIVE_INFINITY });
  const { ask, db, listFiles } = await openExtension();
  for (const way of ["grab", "download"]) {
    for (const [request, status, error] of refusals) {
      expect(await ask(`POST /api/mw/${way}`, request)).toMatchObject({ status, body: { error } });
    }
  }
  expect(listFiles()).toEqual([]);
  expect(db.prepare("SELECT count(*) FROM models").pluck().get()).toBe(0);
});
