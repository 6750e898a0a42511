/*
 * Checks the parser by itself, with bytes given to it directly. Most cases go through `read`,
 * which pushes a stream in one piece and finishes it, so that a failure of either step reaches the
 * test; the others drive `push` and `finish` themselves to test cuts and the state after an end.
 */
import { expect, test } from "vitest";
import { createSseDataParser } from "./sse-data-parser.ts";

/** The data of each event of a stream that comes in one piece. */
function read(stream: string | Uint8Array, bounds = {}): string[] {
  const parser = createSseDataParser(bounds);
  const events = parser.push(Buffer.from(stream as string));
  parser.finish();
  return events.map(({ data }) => data);
}

/**
 * Holds a byte order mark, a comment, both kinds of line ends, and an extra blank line that must
 * yield no event. Of the two spaces before `a` only the first belongs to the syntax, so the other
 * stays in the data.
 */
const STREAM = '\ufeff: hello\r\ndata: {"text":"深红"}\r\n\r\ndata:  a\ndata:b\n\n\ndata: [DONE]\n\n';

test("a stream is read alike wherever it is cut, even within a letter", () => {
  const events = ['{"text":"深红"}', " a\nb", "[DONE]"];
  expect(read(STREAM)).toEqual(events);
  const parser = createSseDataParser();
  // One byte at a time puts a cut at every possible place, between CR and LF as well.
  const pieces = [...Buffer.from(STREAM)].map((byte) => parser.push(Uint8Array.of(byte)));
  parser.finish();
  expect(pieces.flat().map(({ data }) => data)).toEqual(events);
});

/**
 * In the case of too long an event each line has 7 bytes and passes; the data adds up to five
 * letters and four line breaks, 9 bytes against a bound of 8.
 */
const refusals: [what: string, stream: string | Uint8Array, code: string, bounds?: object][] = [
  ["another field", "event: message\ndata: a\n\n", "INVALID"],
  ["a field without a value", "data\n\n", "INVALID"],
  ["old line ends", "data: a\r\rdata: b\n\n", "INVALID"],
  ["a byte of no letter", Uint8Array.of(0xff), "INVALID"],
  ["a zero", "data: \0\n\n", "INVALID"],
  ["half a letter at its end", Buffer.from("data: 红").subarray(0, -1), "TRUNCATED"],
  ["half a line at its end", "data: a\n\n:", "TRUNCATED"],
  ["half an event at its end", "data: a\n", "TRUNCATED"],
  ["too long a line", "data: ab\n\n", "LINE_TOO_LARGE", { maxEventBytes: 7 }],
  ["too long an event", "data: a\ndata: a\ndata: a\ndata: a\ndata: a\n\n", "EVENT_TOO_LARGE", { maxEventBytes: 8 }],
  ["too much in all", "data: a\n\n", "TOTAL_TOO_LARGE", { maxTotalBytes: 8 }],
  ["too many events", "data: a\n\ndata: b\n\n", "TOO_MANY_EVENTS", { maxEvents: 1 }],
];
for (const [what, stream, code, bounds] of refusals) {
  test(`a stream with ${what} is refused`, () => {
    expect(() => read(stream, bounds)).toThrow(expect.objectContaining({ code: `SSE_PARSER_${code}` }));
  });
}

test("what just fits is read", () => {
  // `data: ab` is exactly 8 bytes long, and the stream has exactly two events.
  const bounds = { maxEventBytes: 8, maxTotalBytes: 29, maxEvents: 2 };
  expect(read("data: ab\ndata: ab\n\ndata: a\n\n", bounds)).toEqual(["ab\nab", "a"]);
});

test("nothing is read after a failure, or after the end", () => {
  const failed = createSseDataParser();
  expect(() => failed.push(Buffer.from("id: 1\n"))).toThrow();
  const ended = createSseDataParser();
  ended.finish();
  // Both functions are taken off their parser, which works because they keep their state in a
  // closure and not in `this`.
  for (const { push, finish } of [failed, ended]) {
    const over = expect.objectContaining({ code: "SSE_PARSER_STATE_INVALID" });
    expect(() => push(Buffer.from("data: a\n\n"))).toThrow(over);
    expect(finish).toThrow(over);
  }
});

test("bounds that nobody can keep are refused", () => {
  // One below the least, one above the most, and a name that isn't known.
  for (const bounds of [{ maxEvents: 0 }, { maxEventBytes: 1_048_577 }, { maxLines: 1 }]) {
    expect(() => createSseDataParser(bounds)).toThrow(expect.objectContaining({ code: "SSE_PARSER_CONFIG_INVALID" }));
  }
});
