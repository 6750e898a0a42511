const BYTE_ORDER_MARK = "\uFEFF";

interface FileText {
  /** All of it, a byte-order mark too. */
  text: string;
  /** Texts are saved as UTF-8: a file in another encoding would come out as another file. */
  isUtf8: boolean;
}

export function decodeFileText(bytes: ArrayBuffer): FileText {
  try {
    return { text: new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes), isUtf8: true };
  } catch {
    return { text: new TextDecoder(olderEncoding(bytes)).decode(bytes), isUtf8: false };
  }
}

export interface EditableText {
  /** As an editing box shows it: with plain line ends. */
  shown: string;
  /** The file's text after an edit of the shown one. */
  restore(edited: string): string;
}

/** Null when not even the unchanged text could be restored, as with line ends of several kinds. */
export function makeEditable({ text, isUtf8 }: FileText): EditableText | null {
  const mark = text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : "";
  const lineEnd = text.includes("\r\n") ? "\r\n" : "\n";
  const shown = text.slice(mark.length).replace(/\r\n?/g, "\n");
  const restore = (edited: string) => mark + edited.replaceAll("\n", lineEnd);
  return isUtf8 && restore(shown) === text ? { shown, restore } : null;
}

/** Beside UTF-8, Windows programs write UTF-16, always with a mark, and the encoding of the country under any name. */
function olderEncoding(buffer: ArrayBuffer): string {
  const bytes = new Uint8Array(buffer);
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf-16le";
  return looksChinese(bytes) ? "gb18030" : "windows-1252";
}

/** A character takes two bytes there, and the frequent ones begin low; Western letters mostly stand alone. */
function looksChinese(bytes: Uint8Array): boolean {
  let frequent = 0;
  let others = 0;
  for (let i = 0; i < bytes.length; i++) {
    if (bytes[i]! < 0x80) continue;
    const isPair = (bytes[i + 1] ?? 0) >= 0x80;
    if (isPair && bytes[i]! <= 0xd7) frequent++;
    else others++;
    if (isPair) i++;
  }
  return frequent > others;
}
