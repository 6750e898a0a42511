import { expect, test } from "vitest";
import { decodeFileText, makeEditable } from "./file-text.ts";

const utf8 = (text: string) => new TextEncoder().encode(text);

const files = [
  { name: "plain lines", bytes: utf8("one\ntwo\n"), shown: "one\ntwo\n" },
  { name: "a mark and Windows line ends", bytes: utf8("\uFEFF一\r\n二"), shown: "一\n二" },
  { name: "line ends of two kinds", bytes: utf8("one\r\ntwo\nthree"), shown: null },
  { name: "GBK", bytes: Uint8Array.of(0xd6, 0xd0, 0xce, 0xc4), shown: null, text: "中文" },
  { name: "Windows letters", bytes: Uint8Array.of(0x47, 0x72, 0xf6, 0xdf, 0x65), shown: null, text: "Größe" },
  { name: "UTF-16", bytes: Uint8Array.of(0xff, 0xfe, 0x2d, 0x4e), shown: null, text: "中" },
];
for (const { name, bytes, shown, text } of files) {
  test(`a text with ${name} ${shown === null ? "can't be edited" : "is restored to the same bytes"}`, () => {
    const file = decodeFileText(bytes.buffer);
    const editable = makeEditable(file);
    expect(editable?.shown ?? null).toBe(shown);
    if (editable) expect(utf8(editable.restore(editable.shown))).toEqual(bytes);
    if (text) expect(file.text).toBe(text);
  });
}
