import { byteLength, type Check, exactRecord, listOf, text, wholeNumber } from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";

export interface ServerSentEvent {
  readonly data: string;
}

export interface SseBounds {
  /** Of a line, and of an event. */
  maxEventBytes?: number;
  maxTotalBytes?: number;
  maxEvents?: number;
}

export type SseDataParser = ReturnType<typeof createSseDataParser>;

const LF = 0x0a;
const readBounds = exactRecord<object, SseBounds>(
  {},
  {
    maxEventBytes: wholeNumber(1, 1_048_576),
    maxTotalBytes: wholeNumber(1, 16_777_216),
    maxEvents: wholeNumber(1, 10_000),
  },
);

const failures = fixedFailures("SSE_PARSER", {
  CONFIG_INVALID: "SSE parser configuration is invalid.",
  INVALID: "SSE data is invalid.",
  LINE_TOO_LARGE: "SSE line size limit was exceeded.",
  EVENT_TOO_LARGE: "SSE event size limit was exceeded.",
  TOTAL_TOO_LARGE: "SSE total size limit was exceeded.",
  TOO_MANY_EVENTS: "SSE event limit was exceeded.",
  TRUNCATED: "SSE data is truncated.",
  STATE_INVALID: "SSE parser state is invalid.",
});

/** The events of a stream that somebody else has read. */
export function serverSentEvents(maxEvents: number): Check<readonly ServerSentEvent[]> {
  return listOf(exactRecord({ data: text() }), maxEvents);
}

/**
 * Reads a stream of server-sent events piece by piece, in the form in which language models send it: `data` lines and
 * comments alone. After a failure nothing more can be read.
 */
export function createSseDataParser(bounds: SseBounds = {}) {
  const {
    maxEventBytes = 65_536,
    maxTotalBytes = 4_194_304,
    maxEvents = 1_000,
  } = orFail(failures.CONFIG_INVALID, () => readBounds(bounds));
  const decoder = new TextDecoder("utf-8", { fatal: true });
  let isOver = false;
  let totalBytes = 0;
  let lineBytes = 0;
  let unfinishedLine = "";
  let dataLines: string[] = [];
  let dataBytes = 0;
  let eventCount = 0;
  return Object.freeze({ push, finish });

  /** Answers the events that end in this piece. */
  function push(piece: Uint8Array): readonly ServerSentEvent[] {
    beginStep();
    countBytes(piece);
    const decoded = orFail(failures.INVALID, () => decoder.decode(piece, { stream: true }));
    const lines = (unfinishedLine + decoded).split("\n");
    unfinishedLine = lines.pop()!;
    const events = lines.flatMap(readLine);
    if (unfinishedLine.slice(0, -1).includes("\r")) throw failures.INVALID();
    isOver = false;
    return events;
  }

  /** Says that the stream has ended, which it may do only after an event. */
  function finish(): void {
    beginStep();
    orFail(failures.TRUNCATED, () => decoder.decode());
    if (lineBytes > 0 || dataLines.length > 0) throw failures.TRUNCATED();
  }

  /** It is over unless the step gets to its end. */
  function beginStep(): void {
    if (isOver) throw failures.STATE_INVALID();
    isOver = true;
  }

  /** Before anything is decoded, so that a line without an end takes no memory. */
  function countBytes(piece: Uint8Array): void {
    totalBytes += piece.length;
    if (totalBytes > maxTotalBytes) throw failures.TOTAL_TOO_LARGE();
    for (const byte of piece) {
      if (byte === 0) throw failures.INVALID();
      lineBytes = byte === LF ? 0 : lineBytes + 1;
      if (lineBytes > maxEventBytes) throw failures.LINE_TOO_LARGE();
    }
  }

  /** Answers the event when the line is the empty one that ends it. */
  function readLine(ended: string): ServerSentEvent[] {
    const line = ended.endsWith("\r") ? ended.slice(0, -1) : ended;
    if (line.includes("\r")) throw failures.INVALID();
    if (line === "") return dataLines.length > 0 ? [takeEvent()] : [];
    if (line.startsWith(":")) return [];
    const [, value] = /^data: ?(.*)$/su.exec(line) ?? [];
    if (value === undefined) throw failures.INVALID();
    dataBytes += byteLength(value) + (dataLines.length > 0 ? 1 : 0);
    if (dataBytes > maxEventBytes) throw failures.EVENT_TOO_LARGE();
    dataLines.push(value);
    return [];
  }

  function takeEvent(): ServerSentEvent {
    if (eventCount === maxEvents) throw failures.TOO_MANY_EVENTS();
    eventCount++;
    const event = Object.freeze({ data: dataLines.join("\n") });
    dataLines = [];
    dataBytes = 0;
    return event;
  }
}
