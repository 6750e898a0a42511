import { RefusedValue } from "../../../common/exact-record.ts";

const HEAD_END = "\r\n\r\n";
const LINE_END = "\r\n";
/** They say how long the body is, so neither may come twice. */
const BODY_HEADERS = new Set(["content-length", "transfer-encoding"]);

/** Where the head of an answer ends; -1 as long as it isn't whole. */
export function headLength(answer: Buffer): number {
  const end = answer.indexOf(HEAD_END);
  return end < 0 ? end : end + HEAD_END.length;
}

/** The status that an answer begins with, or null. */
export function statusOf(answer: Buffer): number | null {
  const [, status] = /^HTTP\/1\.[01] (\d{3})(?:[ \r]|$)/.exec(answer.toString("latin1", 0, 16)) ?? [];
  return status ? Number(status) : null;
}

/**
 * Takes apart a whole answer in HTTP/1.1, as it came before its connection was closed. One that may have been cut short
 * is refused.
 */
export function readHttpAnswer(answer: Buffer): { status: number; body: Buffer } {
  const status = statusOf(answer);
  const bodyStart = headLength(answer);
  if (status === null || bodyStart < 0) throw new RefusedValue();
  const [, ...headerLines] = answer.toString("latin1", 0, bodyStart - HEAD_END.length).split(LINE_END);
  const headers = readHeaders(headerLines);
  const body = answer.subarray(bodyStart);
  const length = headers.get("content-length");
  const encoding = headers.get("transfer-encoding");
  if (encoding !== undefined) {
    if (length !== undefined || encoding.toLowerCase() !== "chunked") throw new RefusedValue();
    return { status, body: joinChunks(body) };
  }
  if (length !== undefined && !(/^\d+$/.test(length) && Number(length) === body.length)) throw new RefusedValue();
  return { status, body };
}

function readHeaders(lines: readonly string[]): Map<string, string> {
  const headers = new Map<string, string>();
  for (const line of lines) {
    const [, name, value] = /^([^:]+):(.*)$/s.exec(line) ?? [];
    const known = name?.trim().toLowerCase();
    if (!known || (BODY_HEADERS.has(known) && headers.has(known))) throw new RefusedValue();
    headers.set(known, value!.trim());
  }
  return headers;
}

function joinChunks(chunked: Buffer): Buffer {
  const chunks: Buffer[] = [];
  for (let start = 0; ; ) {
    const sizeEnd = chunked.indexOf(LINE_END, start);
    const [size = ""] = chunked.toString("latin1", start, Math.max(sizeEnd, start)).split(";");
    if (!/^[\da-f]+$/i.test(size)) throw new RefusedValue();
    const chunkStart = sizeEnd + LINE_END.length;
    const chunkEnd = chunkStart + Number.parseInt(size, 16);
    const next = chunkEnd + LINE_END.length;
    if (chunked.toString("latin1", chunkEnd, next) !== LINE_END) throw new RefusedValue();
    if (chunkEnd === chunkStart) {
      if (next !== chunked.length) throw new RefusedValue();
      return Buffer.concat(chunks);
    }
    chunks.push(chunked.subarray(chunkStart, chunkEnd));
    start = next;
  }
}
