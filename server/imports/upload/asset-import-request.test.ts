/*
 * Covers what normalizing an upload repairs silently, what it refuses, and how file data is
 * decoded. Unknown modes, overlong texts and unusable decisions are corrected or dropped, while
 * faulty files and collection ids end in a 400.
 */
import { expect, test } from "vitest";
import { decodeAssetImportData, normalizeAssetImportRequest } from "./asset-import-request.ts";

const file = { filename: "a.stl", data: "YQ==" };

test("an upload keeps what it may say, and sets the files of the operating system aside", () => {
  const request = normalizeAssetImportRequest({
    mode: "merge",
    files: [
      { name: " plan.stl ", data: "YQ==", description: "d".repeat(3_000) },
      { filename: "__MACOSX/plan.stl" },
      { filename: `${"n".repeat(300)}.stl`, data: "YQ==" },
    ],
    source: " ",
    tags: [" red ", "", null, ...Array(70).fill("more")],
    collectionId: " ",
    duplicateDecisions: {
      "local-upload:file:1": "keep_both",
      "local-upload:file:2": "merge",
      "x y": "keep_both",
    },
  });
  // Shortening keeps the extension: 236 letters and `.stl` make the limit of 240.
  expect(request).toMatchObject({
    mode: "separate",
    name: "",
    source: "local",
    collectionId: null,
    ignoredFiles: [{ filename: "__MACOSX/plan.stl", reason: "system-metadata" }],
    files: [
      { filename: "plan.stl", description: "d".repeat(2_000) },
      { filename: `${"n".repeat(236)}.stl`, description: null },
    ],
  });
  // Blank tags are dropped before the cut to 64, so `red` leaves room for 63 others.
  expect(request.tags).toEqual(["red", ...Array(63).fill("more")]);
  expect(request.duplicateDecisions).toEqual({ "local-upload:file:1": "keep_both" });
});

/**
 * The count is checked before any entry is read, so 101 nulls fail for their number. Indexes are
 * those of the request, ignored files included.
 */
const refusals: [body: unknown, message: string][] = [
  [null, "files must contain at least one file."],
  [{ files: [] }, "files must contain at least one file."],
  [{ files: Array(101).fill(null) }, "A maximum of 100 files may be imported at once."],
  [{ files: [file, null] }, "files[1].filename is required."],
  [{ files: [{ filename: ".DS_Store" }, { filename: "a.stl" }] }, "files[1].data is required."],
  [{ files: [file], collectionId: "-col" }, "collectionId must be an opaque collection identifier."],
];
for (const [body, message] of refusals) {
  test(`an upload is refused: ${message}`, () => {
    expect(() => normalizeAssetImportRequest(body)).toThrow(expect.objectContaining({ message, statusCode: 400 }));
  });
}

test("file data is standard base64, with or without padding and address", () => {
  for (const data of ["YWI=", "YWI", "data:model/stl;base64,YWI="]) {
    expect(decodeAssetImportData(data).toString()).toBe("ab");
  }
  for (const data of ["", "YWJjZ", "YW\nI", "YW-_", "\u0159WI=", "=", "data:;base64,YWI="]) {
    expect(() => decodeAssetImportData(data, 4)).toThrow("files[4].data must be valid base64.");
  }
});

test("a file may have 50 MiB and not a byte more", () => {
  // These quads hold 52,428,798 bytes. `AAA=` adds two and meets the limit exactly; `AAAA` adds
  // three, which passes the estimate by text length and is refused only after decoding.
  const quads = "AAAA".repeat(17_476_266);
  expect(decodeAssetImportData(`${quads}AAA=`).length).toBe(50 * 1024 * 1024);
  expect(() => decodeAssetImportData(`${quads}AAAA`)).toThrow("files[0] exceeds the 50 MiB file limit.");
});
