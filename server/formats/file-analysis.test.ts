import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { binaryStl, png, threeMf } from "../../testing/samples.ts";
import { type AnalysisRequest, analyzeFile } from "./file-analysis.ts";

const folder = createTestFolder();

function request(name: string, content: string | Uint8Array, declared: Partial<AnalysisRequest> = {}): AnalysisRequest {
  const filePath = putFile(join(folder, name), content);
  return { filePath, mimeType: "", assetType: "other", mode: "recognize", ...declared };
}

const stored3mf = threeMf({ stored: true });

const recognized: [name: string, content: string | Uint8Array, declared: Partial<AnalysisRequest>, verdict: object][] =
  [
    [
      "cube.stl",
      binaryStl(),
      {},
      {
        detectedFormat: "STL-Binary",
        detectionMethod: "stl_binary_exact_length",
        parserUsed: "stl_binary",
        confidence: 1,
      },
    ],
    ["cube.obj", binaryStl(), {}, { detectedFormat: "STL-Binary", warnings: ["extension_signature_mismatch"] }],
    ["a.3mf", stored3mf, {}, { detectionMethod: "extension_zip_central_directory", confidence: 0.95 }],
    [
      "a.zip",
      stored3mf,
      { mimeType: "application/octet-stream" },
      {
        detectionMethod: "3mf_container_directory",
        confidence: 0.98,
        warnings: ["declared_mime_mismatch", "extension_signature_mismatch"],
      },
    ],
    ["a.png", png(), {}, { detectedFormat: "PNG", parserUsed: "png_bounded", properties: { format: "PNG" } }],
    ["a.pdf", "%PDF-1.7", {}, { detectedFormat: "PDF", parserUsed: "pdf_signature", properties: {} }],
  ];

const unrecognized: [
  name: string,
  content: string | Uint8Array,
  declared: Partial<AnalysisRequest>,
  verdict: object,
][] = [
  [
    "slicer.3mf",
    threeMf({ stored: true, members: { "Other/a": "" } }),
    {},
    { fallbackReason: "unsupported_3mf_extension", properties: { isZip: true } },
  ],
  ["empty.png", "", {}, { status: "rejected", fallbackReason: "file_size_invalid", detectionMethod: "file_detector" }],
  ["a.gif", "GIF89a", { assetType: "image" }, { fallbackReason: "image_magic_unrecognized" }],
  ["b.gif", "GIF89a", {}, { fallbackReason: "outside_recognition_scope", properties: null }],
  ["README", "hello", {}, { fallbackReason: "unknown_format", declaredExtension: null }],
];

describe("recognizing", () => {
  for (const [name, content, declared, verdict] of recognized) {
    test(`${name} is recognized by its content`, () => {
      expect(analyzeFile(request(name, content, declared)).recognition).toMatchObject({
        status: "recognized",
        ...verdict,
      });
    });
  }
  for (const [name, content, declared, verdict] of unrecognized) {
    test(`${name} tells why it isn't recognized`, () => {
      expect(analyzeFile(request(name, content, declared)).recognition).toMatchObject(verdict);
    });
  }
});

const mesh = { assetType: "3d_model" };
const analyzed: [
  name: string,
  content: string | Uint8Array,
  declared: Partial<AnalysisRequest>,
  kept: object | null,
][] = [
  ["a.stl", binaryStl(), mesh, { format: "STL-Binary", triangles: 4 }],
  ["broken.stl", "solid", mesh, null],
  ["a.3mf", threeMf(), mesh, { format: "3MF", containerFileCount: 3 }],
  ["broken.3mf", threeMf().subarray(9), mesh, { format: "3MF", error: "container_invalid" }],
  ["slicer.3mf", threeMf({ stored: true, members: { "Other/a": "" } }), mesh, { isZip: true, modelEntryCount: 1 }],
  ["a.glb", "glTF", mesh, { format: "GLB", recognitionStatus: "unsupported" }],
  ["a.png", png(), { assetType: "image" }, { format: "PNG", width: 2 }],
  ["a.md", "a b", { assetType: "document" }, { format: "Markdown", words: 2 }],
  ["a.7z", "7z", { assetType: "archive" }, { format: "7-Zip" }],
  ["a.json", "{}", { assetType: "data" }, { format: "JSON" }],
];

describe("analyzing", () => {
  for (const [name, content, declared, kept] of analyzed) {
    test(`${name} gives what the library keeps of it`, () => {
      const { properties } = analyzeFile(request(name, content, { ...declared, mode: "analyze" }));
      if (kept) expect(properties).toMatchObject(kept);
      else expect(properties).toBeNull();
    });
  }
});
