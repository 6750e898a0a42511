/*
 * Tests the quick facts about images, documents, archives and media on tiny files written into a
 * test folder. Tables of names, contents and expected facts make one test for each row. The media
 * tests don't need a real ffprobe: a shell script of that name takes its place through PATH, which
 * is restored after each test.
 */
import { chmodSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { png } from "../../../testing/samples.ts";
import { analyzeArchive } from "./archive.ts";
import { analyzeDocument } from "./document.ts";
import { analyzeImage } from "./image-header.ts";
import { analyzeMedia, parseFraction } from "./media.ts";

const folder = createTestFolder();
const put = (name: string, content: string | Uint8Array) => putFile(join(folder, name), content);

/**
 * The first segment is 6 bytes long with its length field and holds a false frame marker, as an
 * embedded preview would. Only a reader that skips whole segments reaches the real frame, where
 * 0x32 is the height of 50 and 0x64 the width of 100.
 */
const jpegWithPreview = `\xff\xd8\xff\xe1\0\x06\xff\xc0..\xff\xc0\0\x0b\x08\0\x32\0\x64\x03${"\0".repeat(9)}`;
const images: [name: string, content: string | Uint8Array, facts: object][] = [
  ["a.png", png(30, 20), { format: "PNG", width: 30, height: 20 }],
  ["a.jpg", Buffer.from(jpegWithPreview, "latin1"), { format: "JPEG", width: 100, height: 50 }],
  ["a.gif", "GIF89a\x40\x01\x64\0", { format: "GIF", width: 320, height: 100 }],
  ["a.webp", "RIFF....WEBP", { format: "WEBP", width: null, height: null }],
  ["a.svg", "<svg/>", { format: "Image", width: null, height: null }],
];
for (const [name, content, facts] of images) {
  test(`the header of ${name} tells its format and size`, () => {
    expect(analyzeImage(put(name, content))).toMatchObject(facts);
  });
}

/**
 * A stated count wins over counted pages, and "/Type /Pages" is not counted as a page. In wide.md
 * the ideographic and the no-break space part words too, and the final line feed begins a second
 * line.
 */
const documents: [name: string, content: string, facts: object][] = [
  ["stated.pdf", "%PDF-1.7 /Pages /Count 12 /Type /Page ", { format: "PDF", pages: 12 }],
  ["counted.pdf", "/Type /Pages /Type /Page /Type/Page\n/Type /Page/", { format: "PDF", pages: 3 }],
  ["neither.pdf", "%PDF-1.7", { format: "PDF", pages: null }],
  ["a.txt", "a b\nc", { format: "Text", lines: 2, words: 3 }],
  ["wide.md", "一\u3000二 \u00a0三\n", { format: "Markdown", lines: 2, words: 3 }],
  ["a.docx", "PK", { format: "DOCX", sizeBytes: 2 }],
];
for (const [name, content, facts] of documents) {
  test(`${name} tells its length`, () => expect(analyzeDocument(put(name, content))).toMatchObject(facts));
}

test("words and characters that lie across two pieces of a long text count once", () => {
  // In UTF-8 each é takes two bytes, and the single "a" shifts them to odd places, so a piece of 1
  // MiB ends in the middle of one.
  const content = `a${"é".repeat(3 * 1024 * 1024)} end`;
  expect(analyzeDocument(put("long.txt", content))).toMatchObject({ lines: 1, words: 2 });
});

test("archives are told apart by their first letters", () => {
  const formats = ["PK\x03\x04", "7z\xbc", "Rar!", "\x1f\x8b", "P"].map(
    (start) => analyzeArchive(put("a", start)).format,
  );
  expect(formats).toEqual(["ZIP", "7-Zip", "RAR", "Archive", "Archive"]);
});

test("a file that vanished leaves the reason", () => {
  const gone = join(folder, "gone.txt");
  const error = expect.stringContaining("ENOENT");
  expect(analyzeDocument(gone)).toEqual({ format: "Document", error });
  expect(analyzeArchive(gone)).toEqual({ format: "Archive", error });
  expect(analyzeMedia(gone, "audio")).toEqual({ format: "Audio", error });
});

/** Puts a program in ffprobe's place that runs these shell commands. */
function standInForProbe(commands: string): void {
  const programs = createTestFolder();
  chmodSync(putFile(join(programs, "ffprobe"), `#!/bin/sh\n${commands}\n`), 0o755);
  // This replaces the whole PATH, so the commands have to make do with what the shell has built
  // in.
  vi.stubEnv("PATH", programs);
}

afterEach(() => vi.unstubAllEnvs());

test("a video tells what the probe finds out", () => {
  // The audio stream comes first, so streams must be told apart by type and not by place. A bit
  // rate of "0" counts as unknown, and 30000/1001 is rounded to 29.97.
  const answer = {
    format: { duration: "1.5", bit_rate: "0", size: "7" },
    streams: [
      { codec_type: "audio", codec_name: "aac", sample_rate: "44100", channels: 2 },
      { codec_type: "video", codec_name: "h264", width: 320, height: 200, r_frame_rate: "30000/1001" },
    ],
  };
  standInForProbe(`printf '%s' '${JSON.stringify(answer)}'`);
  expect(analyzeMedia(put("a.mp4", "content"), "video")).toEqual({
    format: "MP4",
    duration: 1.5,
    bitrate: null,
    sizeBytes: 7,
    width: 320,
    height: 200,
    fps: 29.97,
    videoCodec: "h264",
    sampleRate: 44100,
    channels: 2,
    audioCodec: "aac",
  });
});

/**
 * The second probe prints valid JSON, yet its exit status makes the answer void. The third prints
 * zeros forever, so the test ends only if the call itself gives up.
 */
const silentProbes: [what: string, commands: string | null][] = [
  ["is missing", null],
  ["fails", "printf '{}'; exit 1"],
  ["answers without an end", "while :; do printf '%01000d' 0; done"],
];
for (const [what, commands] of silentProbes) {
  test(`only the size is known when the probe ${what}`, () => {
    if (commands) standInForProbe(commands);
    else vi.stubEnv("PATH", folder);
    expect(analyzeMedia(put("a.mp4", "content"), "video")).toEqual({ format: "Video", sizeBytes: 7 });
  });
}

test("a probe's answer that can't be read is an error", () => {
  // This probe succeeds, unlike the silent ones above, so its unreadable text is reported instead
  // of being passed over.
  standInForProbe("printf 'no json'");
  expect(analyzeMedia(put("a.mp3", "content"), "audio")).toEqual({ format: "Audio", error: expect.any(String) });
});

test("frame rates are fractions or numbers", () => {
  expect(["25/1", "24", "0/0", "x", "", null].map(parseFraction)).toEqual([25, 24, null, null, null, null]);
});
