const BYTE_ORDER_MARK = "\uFEFF";

export interface FileText {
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

/** Windows writes both of them: UTF-16 always with a mark, and the Chinese one under any name. */
function olderEncoding(bytes: ArrayBuffer): "utf-16le" | "gb18030" {
  const [first, second] = new Uint8Array(bytes.slice(0, 2));
  return first === 0xff && second === 0xfe ? "utf-16le" : "gb18030";
}
