import { expect, test } from "vitest";
import { readHttpAnswer } from "./http-answer.ts";

const CHUNKED = "HTTP/1.1 200 OK\r\nTransfer-Encoding: Chunked\r\n\r\n";

const answers: [what: string, answer: string, status: number, body: string][] = [
  ["a body up to the end", "HTTP/1.0 200\r\nA: b:c\r\n\r\n{}\r\n\r\n", 200, "{}\r\n\r\n"],
  ["a body of a known length", "HTTP/1.1 404 Not Found\r\ncontent-length: 2\r\n\r\n{}", 404, "{}"],
  ["no body", "HTTP/1.1 204 No Content\r\nSet-Cookie: a\r\nSet-Cookie: b\r\n\r\n", 204, ""],
  ["chunks", `${CHUNKED}A;note=1\r\n{"aa":\r\n1,\r\n1\r\n}\r\n0\r\n\r\n`, 200, '{"aa":\r\n1,}'],
];
for (const [what, answer, status, body] of answers) {
  test(`an answer with ${what} is read`, () => {
    const read = readHttpAnswer(Buffer.from(answer));
    expect([read.status, read.body.toString()]).toEqual([status, body]);
  });
}

const refused = {
  "no end of its head": "HTTP/1.1 200 OK\r\nA: b\r\n",
  "another protocol": "HTTP/2 200 OK\r\n\r\n",
  "a line without a name": "HTTP/1.1 200 OK\r\n: b\r\n\r\n",
  "less than it promises": "HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\n{}",
  "more than it promises": "HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\n{}",
  "two lengths": "HTTP/1.1 200 OK\r\nContent-Length: 2\r\nContent-Length: 2\r\n\r\n{}",
  "a length beside its chunks": `${CHUNKED.trim()}\r\nContent-Length: 5\r\n\r\n0\r\n\r\n`,
  "packed chunks": "HTTP/1.1 200 OK\r\nTransfer-Encoding: gzip, chunked\r\n\r\n0\r\n\r\n",
  "no last chunk": `${CHUNKED}2\r\n{}\r\n`,
  "half a chunk": `${CHUNKED}5\r\n{}\r\n0\r\n\r\n`,
  "a chunk of no size": `${CHUNKED}2 \r\n{}\r\n0\r\n\r\n`,
  "something after the last chunk": `${CHUNKED}0\r\nA: b\r\n\r\n`,
};
for (const [what, answer] of Object.entries(refused)) {
  test(`an answer with ${what} is refused`, () => {
    expect(() => readHttpAnswer(Buffer.from(answer))).toThrow("invalid");
  });
}
