import { closeSync, openSync, readSync, statSync } from "node:fs";
import { readHead } from "../file-head.ts";
import { dottedExtension, formatByName, type Properties } from "../recognition.ts";

const PIECE_BYTES = 1024 * 1024;

const TEXT_FORMATS = new Map([
  [".txt", "Text"],
  [".md", "Markdown"],
]);

/** The page count of a PDF, the lines and words of a text, the size of any other document. */
export function analyzeDocument(filePath: string): Properties {
  try {
    const sizeBytes = statSync(filePath).size;
    const extension = dottedExtension(filePath);
    const textFormat = TEXT_FORMATS.get(extension);
    if (extension === ".pdf") return { format: "PDF", pages: countPages(filePath), sizeBytes };
    if (textFormat) return { format: textFormat, ...countText(filePath), sizeBytes };
    return { format: formatByName(filePath), sizeBytes };
  } catch (error) {
    return { format: "Document", error: (error as Error).message };
  }
}

/** Looks only at the beginning, which in most files names the number of pages; null when it doesn't. */
function countPages(filePath: string): number | null {
  const text = readHead(filePath, PIECE_BYTES).toString("latin1");
  const stated = /\/Count\s+(\d+)/.exec(text)?.[1];
  const pages = stated ? Number(stated) : Array.from(text.matchAll(/\/Type\s*\/Page[^s]/g)).length;
  return pages || null;
}

function countText(filePath: string): { lines: number; words: number } {
  let lines = 1;
  let words = 0;
  let isWithinWord = false;
  for (const text of readText(filePath)) {
    for (let index = 0; index < text.length; index++) {
      const code = text.charCodeAt(index);
      if (code === LINE_FEED) lines++;
      const startsWord = !isWithinWord;
      isWithinWord = !isBlank(code);
      if (startsWord && isWithinWord) words++;
    }
  }
  return { lines, words };
}

const LINE_FEED = 10;

/** What `\s` matches. Nearly all texts are decided by the numbers alone, which is ten times as fast. */
function isBlank(code: number): boolean {
  return code === 32 || (code >= 9 && code <= 13) || (code >= 0xa0 && /\s/.test(String.fromCharCode(code)));
}

/** The text of a file of any size, a piece at a time; a character may not be split between two pieces. */
function* readText(filePath: string): Generator<string> {
  const decoder = new TextDecoder();
  const piece = Buffer.alloc(Math.min(PIECE_BYTES, statSync(filePath).size + 1)); // most texts are short
  const file = openSync(filePath, "r");
  try {
    for (let length = readSync(file, piece); length > 0; length = readSync(file, piece)) {
      yield decoder.decode(piece.subarray(0, length), { stream: true });
    }
    yield decoder.decode();
  } finally {
    closeSync(file);
  }
}
