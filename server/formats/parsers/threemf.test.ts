/*
 * Runs analyze3mfFile on packages built in memory and written to a test folder, and checks the
 * finding that comes back. One table holds whole packages that must be recognized however they
 * were written, the other damaged ones that must be rejected with a given error. The damage is
 * done by cutting, extending or patching bytes, so several cases depend on the layout of the ZIP
 * format.
 */
import { join } from "node:path";
import { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { expect, test } from "vitest";
import { ZipFile } from "yazl";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { threeMf, zip } from "../../../testing/samples.ts";
import { analyze3mfFile } from "./threemf.ts";

const folder = createTestFolder();

function analyze(content: Uint8Array, mimeType = "model/3mf") {
  return analyze3mfFile(putFile(join(folder, "model.3mf"), content), mimeType);
}

/**
 * The directory reader asks for the content types part and for a .model file directly under 3D.
 * Nothing is inflated, so the bytes inside don't matter.
 */
const MEMBERS = ["[Content_Types].xml", "_rels/.rels", "3D/3dmodel.model"];

/** Writes the members one after the other without knowing their sizes beforehand. */
function streamedPackage(): Promise<Buffer> {
  const archive = new ZipFile();
  // A size not known beforehand follows the content in a data descriptor. Header and directory
  // then disagree, and the descriptor flag is what lets the member pass.
  for (const name of MEMBERS) archive.addReadStream(Readable.from([Buffer.from("content")]), name);
  archive.end();
  return buffer(archive.outputStream);
}

function widePackage(): Promise<Buffer> {
  const archive = new ZipFile();
  for (const name of MEMBERS) archive.addBuffer(Buffer.from("content"), name, { forceZip64Format: true });
  archive.end({ forceZip64Format: true, comment: "" });
  return buffer(archive.outputStream);
}

const packages: [how: string, content: () => Uint8Array | Promise<Uint8Array>][] = [
  ["stored", () => threeMf({ stored: true })],
  ["deflated", () => threeMf()],
  ["streamed by its writer", streamedPackage],
  ["written with wide numbers", widePackage],
  [
    "that expands to more than we would ever read",
    () => threeMf({ members: { "3D/big.bin": Buffer.alloc(40 * 1024 * 1024) } }),
  ],
];
for (const [how, content] of packages) {
  test(`a package ${how} is recognized`, async () => {
    const { status, properties } = analyze(await content());
    expect([status, properties]).toMatchObject(["recognized", { format: "3MF", modelPartCount: 1 }]);
  });
}

test("a declared type that doesn't fit lowers the confidence", () => {
  const mismatch = { confidence: 0.8, warnings: ["declared_mime_mismatch"] };
  expect(analyze(threeMf(), "application/zip")).toMatchObject(mismatch);
  expect(analyze(threeMf(), "")).toMatchObject({ confidence: 0.95, warnings: [] });
});

const stored = (members: Record<string, string | Uint8Array> = {}) => threeMf({ stored: true, members });

/** Overwrites a number in the first member's entry in the directory. */
function withDirectoryField(place: number, value: number): Buffer {
  const content = threeMf();
  // Without a comment the end record is the last 22 bytes, and the directory's offset stands 6
  // bytes before the end. Within an entry, place 20 holds the compressed size and place 42 the
  // offset of the member's own header.
  content.writeUInt32LE(value, content.readUInt32LE(content.length - 6) + place);
  return content;
}

const lone = Buffer.alloc(22);
// At 22 bytes this just reaches the minimum size, so the signature followed by zeros is what leads
// to file_too_small.
lone.write("PK\x03\x04", "latin1");

const broken: [what: string, content: Uint8Array, error: string][] = [
  ["a file without room for a package", Buffer.alloc(21), "file_too_small"],
  ["a package whose writing stopped at once", lone, "file_too_small"],
  ["a file too large to be read", Buffer.alloc(64 * 1024 * 1024 + 1), "file_too_large"],
  ["a truncated package", threeMf().subarray(0, -1), "container_invalid"],
  ["a package with a comment", Buffer.concat([threeMf(), Buffer.from("comment")]), "container_invalid"],
  ["more stored bytes than we read", stored({ a: Buffer.alloc(9 * 1024 * 1024) }), "container_invalid"],
  ["a name that leads out", stored({ "../evil": "x" }), "container_invalid"],
  ["a name on another drive", stored({ "c:evil": "x" }), "container_invalid"],
  ["a member said to be a gigabyte long", withDirectoryField(20, 2 ** 30), "container_invalid"],
  ["a member whose size is stated nowhere", withDirectoryField(20, 0xffffffff), "container_invalid"],
  ["a member that begins in another's place", withDirectoryField(42, 1), "container_invalid"],
];
for (const [what, content, error] of broken) {
  test(`${what} is an invalid container`, () => {
    expect(analyze(content)).toMatchObject({ status: "rejected", invalidContainer: { format: "3MF", error } });
  });
}

test("a member that lies within another one makes the container invalid", () => {
  // 30 bytes of fixed header, 5 of name and 1 of content make a complete member that fits into
  // another's content.
  const inner = zip({ inner: "x" }, { stored: true }).subarray(0, 36);
  const content = stored({ outer: inner, inner: "x" });
  expect(analyze(content)).toMatchObject({ status: "recognized" });
  // Points the last directory entry at the copy inside the outer member. The copied header still
  // agrees with the entry, which leaves the overlap to be refused.
  content.writeUInt32LE(content.indexOf(inner), content.lastIndexOf("PK\x01\x02", undefined, "latin1") + 42);
  expect(analyze(content)).toMatchObject({ status: "rejected" });
});
