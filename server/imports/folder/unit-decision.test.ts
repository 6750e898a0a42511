import { join } from "node:path";
import { expect, test } from "vitest";
import { createLibraryFolder, putFile } from "../../../testing/folders.ts";
import { hashFileSHA256 } from "../../files/local-file-identity.ts";
import { type CatalogRow, createLocalImportCatalog } from "../import-dedup-policy.ts";
import { describeImportUnits } from "./folder-units.ts";
import { decideFolderUnit, folderDuplicateDecisionKey } from "./unit-decision.ts";
import { nameUnits, parseFilenameMetadata } from "./unit-name.ts";

const names: [raw: string, cleanName: string, platformId: string | null][] = [
  ["Benchy_1234567", "Benchy", "1234567"],
  ["Dragon (2)", "Dragon", null],
  ["Part_01", "Part 01", null],
  ["Castle 123456789", "Castle 123456789", null],
  ["Castle1234567", "Castle1234567", null],
  ["1234567", "1234567", null],
  ["Owl Statue - 1234567", "Owl Statue", "1234567"],
  ["- 1234567", "- 1234567", null],
  ["(2)", "(2)", null],
];
for (const [raw, cleanName, platformId] of names) {
  test(`"${raw}" is called "${cleanName}"${platformId ? ` and has the number ${platformId}` : ""}`, () => {
    expect(parseFilenameMetadata(raw)).toEqual({ cleanName, platformId });
  });
}

test("things of one import that differ in their number alone keep it", () => {
  const raw = ["Order 10452", "order_10453", "Order 10453 (1)", "Owl - 1234567", "Owl - 1234567 (1)"];
  const names = nameUnits(raw).map(({ cleanName }) => cleanName);
  expect(names).toEqual(["Order 10452", "order 10453", "Order 10453", "Owl", "Owl"]);
});

test("a unit's decision key tells its name and its files, in any order and letter case", () => {
  const key = folderDuplicateDecisionKey("/in", "Dragon", ["/in/Dragon/a.stl", "/in/Dragon/b.stl"]);
  expect(key).toMatch(/^folder-choice:[0-9a-f]{24}$/);
  expect(folderDuplicateDecisionKey("/IN/", "Dragon", ["/IN/dragon/b.stl", "/IN/dragon/A.stl"])).toBe(key);
  expect(folderDuplicateDecisionKey("/in", "dragon", ["/in/Dragon/a.stl", "/in/Dragon/b.stl"])).not.toBe(key);
  expect(folderDuplicateDecisionKey("/in", "Dragon", ["/in/Dragon/a.stl"])).not.toBe(key);
});

/** An asset with the content of a file that is to be imported, and what is decided about that file. */
async function decideAgainst(
  asset: (folders: { downloads: string; source: string }) => Partial<Record<keyof CatalogRow, unknown>>,
  { name = "new.stl", others = {}, choice = "", choiceByItem = "", isUnattended = false } = {},
) {
  const { dirs, dataDir } = createLibraryFolder();
  const folderPath = join(dataDir, "in");
  const source = putFile(join(folderPath, name), "the same bytes");
  const more = Object.entries<string>(others).map(([other, content]) => putFile(join(folderPath, other), content));
  const filePaths = [source, ...more];
  const { files = [], ...row } = asset({ downloads: dirs.downloads, source });
  const record = { id: "old", name: "Old", fileHash: hashFileSHA256(source), ...row, files: JSON.stringify(files) };
  const unit = describeImportUnits([{ projectName: null, filePaths, sourceRoot: folderPath }])[0]!;
  const decisionKey = folderDuplicateDecisionKey(folderPath, null, filePaths);
  const duplicateDecisions = { [decisionKey]: choice, [unit.itemId]: choiceByItem };
  const catalog = createLocalImportCatalog([record as CatalogRow]);
  return decideFolderUnit(
    { dirs, catalog },
    { folderPath, duplicateDecisions, isUnattended },
    unit,
    String(record.fileHash),
  );
}

const copied = ({ downloads }: { downloads: string }, content = "the same bytes") => {
  putFile(join(downloads, "local_1", "old.stl"), content);
  return { folder: "local_1", files: [{ name: "old.stl", localName: "old.stl", size: 14, downloaded: true }] };
};
const copiedWith =
  (...contents: string[]) =>
  (folders: { downloads: string }) => {
    const asset = copied(folders);
    const more = contents.map((content, index) => {
      const localName = `more ${index}`;
      putFile(join(folders.downloads, "local_1", localName), content);
      return { name: localName, localName, size: content.length, downloaded: true };
    });
    return { ...asset, files: [...asset.files, ...more] };
  };
const REUSED = { decision: "reused", reason: "content_match", existing: { id: "old" } };
const REVIEW = { decision: "review", reason: "primary_fingerprint_conflict", existing: { id: "old" } };

test("only an asset whose one file has the same bytes is reused", async () => {
  expect(await decideAgainst(copied)).toMatchObject(REUSED);
  expect(await decideAgainst((folders) => copied(folders, "other bytes"))).toMatchObject(REVIEW);
  expect(await decideAgainst(() => ({ files: [{ name: "old.stl", localName: "gone.stl" }] }))).toMatchObject(REVIEW);
  expect(await decideAgainst(copiedWith("b"))).toMatchObject(REVIEW);
  const inPlace = ({ source }: { source: string }) => ({
    folder: join(source, ".."),
    storageMode: "index",
    files: [{ name: "new.stl", localName: null, downloaded: false }],
  });
  expect(await decideAgainst(inPlace)).toMatchObject(REUSED);
});

const projects = [
  { what: "the first file alone", files: [], holdsAll: false },
  { what: "files of the same sizes", files: ["CONTENT", "content", "b"], holdsAll: false },
  { what: "one file less", files: ["the largest one", "content"], holdsAll: false },
  { what: "one small file changed", files: ["CONTENT", "the largest one", "content"], holdsAll: false },
  { what: "all files", files: ["content", "the largest one", "small !"], holdsAll: true },
  { what: "all files and a note", files: ["a note", "content", "the largest one", "small !"], holdsAll: true },
];
for (const { what, files, holdsAll } of projects) {
  test(`an asset with ${what} of a project ${holdsAll ? "is" : "isn't"} taken for it`, async () => {
    const others = { "b.stl": "content", "c.stl": "the largest one", "d.stl": "small !" };
    const expected = holdsAll ? REUSED : { decision: "create", reason: null, existing: null };
    expect(await decideAgainst(copiedWith(...files), { others })).toMatchObject(expected);
    expect(await decideAgainst(copiedWith(...files), { others, isUnattended: true })).toMatchObject(expected);
  });
}

test("a project in which a large file differs between its samples is another one", async () => {
  const mesh = "x".repeat(300_000);
  const changed = `${mesh.slice(0, 80_000)}y${mesh.slice(80_001)}`;
  expect(await decideAgainst(copiedWith(mesh), { others: { "b.stl": mesh } })).toMatchObject(REUSED);
  expect(await decideAgainst(copiedWith(mesh), { others: { "b.stl": changed } })).toMatchObject({ decision: "create" });
});

test("when nobody can be asked, a single file stays out only where its bytes are", async () => {
  const isUnattended = true;
  expect(await decideAgainst(copiedWith("b"), { isUnattended })).toMatchObject(REUSED);
  // Versions of a large model may have the same samples.
  const version = (folders: { downloads: string }) => copied(folders, "the same BYTES");
  expect(await decideAgainst(version, { isUnattended })).toMatchObject({ decision: "create" });
});

test("an archive is reused for its own bytes, whether the library has it or its members only", async () => {
  const name = "new.zip";
  const members = (archive: string) =>
    [`${archive}::a.stl`, `${archive}::b.stl`].map((archivePath) => ({ archivePath }));
  expect(await decideAgainst(({ source }) => ({ files: members(source) }), { name })).toMatchObject(REUSED);
  const copiedWithMembers = ({ downloads }: { downloads: string }) => {
    const archive = putFile(join(downloads, "local_1", "old.zip"), "the same bytes");
    const own = { name: "old.zip", localName: "old.zip", downloaded: true };
    return { folder: "local_1", files: [{ ...own, originalArchive: true }, ...members(archive)] };
  };
  expect(await decideAgainst(copiedWithMembers, { name })).toMatchObject(REUSED);
  const inPlace = ({ source }: { source: string }) => ({ files: members(source) });
  expect(await decideAgainst(inPlace, { name, isUnattended: true })).toMatchObject(REUSED);
  const withFileOfItsOwn = (folders: { downloads: string }) => {
    const { folder, files } = copiedWithMembers(folders);
    return { folder, files: [...files, { name: "c.stl", localName: "c.stl" }] };
  };
  expect(await decideAgainst(withFileOfItsOwn, { name })).toMatchObject(REVIEW);
});

test("the user's choice holds where there is something to choose about", async () => {
  expect(await decideAgainst(copied, { choice: "keep_both" })).toMatchObject({
    decision: "create",
    reason: "user_keep_both",
    originalDecision: "reused",
    userDecision: "keep_both",
  });
  expect(await decideAgainst(copiedWith("b"), { choice: "reuse_existing" })).toMatchObject({
    decision: "reused",
    reason: "user_selected_existing",
    originalDecision: "review",
    existing: { id: "old" },
  });
  expect(await decideAgainst(copied, { choiceByItem: "keep_both" })).toMatchObject({ userDecision: "keep_both" });
  expect(await decideAgainst(copied, { choice: "delete" })).toMatchObject({ ...REUSED, userDecision: null });
  expect(await decideAgainst(() => ({ fileHash: null }), { choice: "reuse_existing" })).toMatchObject({
    decision: "create",
    userDecision: null,
  });
});
