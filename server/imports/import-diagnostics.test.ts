import AdmZip from "adm-zip";
import { expect, test } from "vitest";
import { openTestLibrary } from "../../testing/library.ts";
import {
  buildImportDiagnostic,
  buildImportDiagnosticCsv,
  buildImportDiagnosticsPackage,
  classifyImportFailure,
} from "./import-diagnostics.ts";
import { createImportRunStore } from "./import-run-store.ts";

const NAMES = ["=SUM(A1)", 'the "big" one', "line\nbreak"];

function failedRun() {
  const store = createImportRunStore(openTestLibrary());
  store.create({ planId: "run", entrypoint: "file-upload", items: NAMES.map((name) => ({ key: name, name })) });
  store.start("run");
  store.recordItems("run", [
    { itemId: NAMES[0]!, status: "failed", error: "EACCES: permission denied" },
    { itemId: NAMES[1]!, status: "failed", error: "access denied" },
  ]);
  return store.get("run")!;
}

const failures: [string | null, string, string, boolean][] = [
  [null, "EACCES: permission denied", "permission", true],
  [null, "Invalid archive checksum", "integrity", false],
  ["download_file_missing", "wrong format", "source_missing", true],
  [null, "Unsupported file format", "unsupported_format", false],
  [null, "EACCES: open '/Users/ann/part.stl'", "unknown", true],
];
for (const [reason, error, category, retryable] of failures) {
  test(`"${error}" is a failure of the kind "${category}"`, () => {
    expect(classifyImportFailure({ reason, error })).toMatchObject({ category, retryable });
  });
}

test("the summary counts every unit and gives each advice once", () => {
  const diagnostic = buildImportDiagnostic(failedRun());
  expect(diagnostic).toMatchObject({ runId: "run", status: "running", counts: { failed: 2, pending: 1 } });
  expect(diagnostic.failures.map(({ name }) => name)).toEqual(NAMES.slice(0, 2));
  expect(diagnostic.recommendations).toEqual(["Grant access to the source and retry the failed items."]);
});

test("the table runs no formula and keeps one line for each unit", () => {
  const lines = buildImportDiagnosticCsv(failedRun()).split("\r\n");
  expect(lines).toHaveLength(5);
  expect(lines[0]).toMatch(/^\uFEFF"runId","itemId",/);
  expect(lines[1]).toContain(`"run","'=SUM(A1)","'=SUM(A1)","reference","failed","","permission","true",`);
  expect(lines[2]).toContain('"the ""big"" one"');
  expect(lines[3]).toBe('"run","line break","line break","reference","pending","","","","",""');
});

test("the package holds summary, table and explanation", async () => {
  const members = new AdmZip(await buildImportDiagnosticsPackage(failedRun()), { noSort: true }).getEntries();
  expect(members.map(({ entryName }) => entryName)).toEqual(["summary.json", "items.csv", "README.txt"]);
  expect(JSON.parse(members[0]!.getData().toString())).toMatchObject({ runId: "run" });
  expect(members[2]!.getData().toString()).toMatch(/^Plivora import diagnostic package\r\nRun ID: run\r\n\r\n/);
});
