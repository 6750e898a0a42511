import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { asciiStl, binaryStl, png, threeMf } from "../../testing/samples.ts";
import { detectFile } from "./file-detector.ts";

const folder = createTestFolder();

function detect(name: string, content: string | Uint8Array, mimeType = "") {
  const { detectedFormat, confidence, warnings, degradedReason } = detectFile({
    filePath: putFile(join(folder, name), content),
    mimeType,
  });
  return [detectedFormat, confidence, warnings.join(), degradedReason];
}

const OBJ = "v 0 0 0\nv 1 0 0\nv 0 1 0\nvn 0 0 1\nf 1//1 2//1 3//1\n";
const binaryHead = (text: string) => Buffer.from(`${text}${"\0".repeat(300)}`, "latin1");

const files: [name: string, content: string | Uint8Array, mimeType: string, verdict: unknown[]][] = [
  ["photo.jpg", png(), "", ["PNG", 0.99, "", null]],
  ["large.psd", binaryHead("8BPS\0\x02"), "", ["PSB", 0.99, "", null]],
  ["photo.bin", binaryHead("\0\0\0\x20ftypHEIC"), "", ["HEIC", 0.99, "", null]],
  [
    "clip.mov",
    binaryHead("\0\0\0\x20ftypqt  "),
    "",
    ["MOV", 0.25, "extension_unverified", "declared_extension_unverified"],
  ],
  ["drawing.txt", "\uFEFF\n<SVG\n/>", "", ["SVG", 0.95, "", null]],
  ["cube.stl", binaryStl(), "", ["STL-Binary", 1, "", null]],
  ["cube.obj", binaryStl(), "", ["STL-Binary", 1, "extension_signature_mismatch", null]],
  ["cube.bin", binaryStl(), "", [null, 0.1, "unknown_format", "unknown_format"]],
  ["text.stl", asciiStl(), "", ["STL-ASCII", 1, "", null]],
  [
    "long.stl",
    asciiStl() + " ".repeat(1024 * 1024),
    "model/stl",
    ["STL", 0.5, "mime_signature_unverified", "mime_without_signature"],
  ],
  ["mesh.txt", OBJ, "", ["OBJ", 0.9, "", null]],
  [
    "plain.obj",
    OBJ.replace("vn 0 0 1", ""),
    "",
    ["OBJ", 0.25, "extension_unverified", "declared_extension_unverified"],
  ],
  ["empty.stl", "", "", [null, 0.95, "", "file_size_invalid"]],
  ["README", "hello", "text/plain; charset=utf-8", [null, 0.1, "unknown_format", "unknown_format"]],
];
for (const [name, content, mimeType, verdict] of files) {
  test(`${name} is detected as ${verdict[0]}`, () => expect(detect(name, content, mimeType)).toEqual(verdict));
}

test("a missing file still tells the extension of its name", () => {
  const verdict = detectFile({ filePath: join(folder, "gone.STL") });
  expect(verdict).toMatchObject({ degradedReason: "file_unavailable", confidence: 0, declaredExtension: "stl" });
});

test("a megabyte of empty lines is searched for a mesh in one go", () => {
  const start = performance.now();
  detect("lines.obj", "\n".repeat(1024 * 1024));
  expect(performance.now() - start).toBeLessThan(30_000);
});

describe("a 3MF package", () => {
  const stored = (members: Record<string, string> = {}) => threeMf({ stored: true, members });

  test("is recognized by its directory, whatever its name", () => {
    expect(detectFile({ filePath: putFile(join(folder, "a.zip"), stored({ "Metadata/thumbnail.png": "x" })) })).toEqual(
      {
        status: "recognized",
        assetType: "3d_model",
        detectedFormat: "3MF",
        declaredExtension: "zip",
        confidence: 0.98,
        supportLevel: "bounded",
        parserUsed: "3mf_container_directory",
        properties: { isZip: true, modelEntryCount: 1, extensionNamespaces: ["3D", "Metadata", "_rels"] },
        warnings: ["extension_signature_mismatch"],
        degradedReason: null,
      },
    );
  });

  test("with parts outside the standard is told apart", () => {
    const verdict = detect("slicer.3mf", stored({ "Auxiliaries/notes.txt": "x" }));
    expect(verdict).toEqual(["3MF", 0.5, "unsupported_3mf_extension", "unsupported_3mf_extension"]);
  });

  const others: [why: string, content: Uint8Array][] = [
    ["has compressed members", threeMf()],
    ["has something behind its end", Buffer.concat([stored(), Buffer.alloc(1)])],
    ["keeps relations where none belong", stored({ "_rels/other.rels": "x" })],
    ["spells a folder in two ways", stored({ "Thumbnail/a.png": "x", "thumbnail/b.png": "x" })],
    ["has names with backslashes", stored({ "3D\\a.txt": "x" })],
    ["has names that differ only in case", stored({ "3D/a.txt": "x", "3D/A.txt": "x" })],
    ["has folders as members", stored({ "3D/": "" })],
  ];
  for (const [why, content] of others) {
    test(`is left to its name when it ${why}`, () => {
      expect(detect("other.3mf", content)).toEqual([
        "3MF",
        0.25,
        "extension_unverified",
        "declared_extension_unverified",
      ]);
    });
  }
});
