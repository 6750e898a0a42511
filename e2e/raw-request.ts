import { once } from "node:events";
import { connect } from "node:net";

export interface RawRequest {
  /** Several values make several headers, none leave it out. */
  headers?: Record<string, string | string[]>;
  body?: string | Buffer;
}

/** Sends a request as it is written, also one that no HTTP client would send: `ask(port, "GET /../x", { headers })`. */
export async function ask(port: number, target: string, { headers, body = "" }: RawRequest = {}) {
  const usual = { Host: `127.0.0.1:${port}`, Connection: "close", "Content-Length": String(Buffer.byteLength(body)) };
  const lines = Object.entries({ ...usual, ...headers }).flatMap(([name, values]) =>
    [values].flat().map((value) => `${name}: ${value}\r\n`),
  );
  const socket = connect(port, "127.0.0.1");
  const chunks: Buffer[] = [];
  socket.on("data", (chunk) => chunks.push(chunk));
  socket.on("error", () => {}); // a server that refuses a body needn't read it to the end
  socket.write(`${target} HTTP/1.1\r\n${lines.join("")}\r\n`);
  socket.write(body);
  await once(socket, "close");
  return readAnswer(Buffer.concat(chunks).toString());
}

function readAnswer(answer: string) {
  const [head = "", ...body] = answer.split("\r\n\r\n");
  const [statusLine = "", ...lines] = head.split("\r\n");
  const headers = new Headers(lines.map((line) => line.split(": ", 2) as [string, string]));
  return { status: Number(statusLine.split(" ")[1]), headers, body: body.join("\r\n\r\n") };
}
