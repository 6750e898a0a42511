/*
 * Sends HTTP requests to the region's MakerWorld API and answers status, headers and body text as
 * they came, leaving it to the caller to judge the status. Single requests go out once under a
 * fixed time limit, while the GET variant builds on them and repeats those that meet a 429 or a
 * server error. Bodies stay unparsed until a caller hands them to the lenient JSON reader. No
 * state is kept between calls.
 */
import { once } from "node:events";
import type { IncomingHttpHeaders } from "node:http";
import { addAbortSignal } from "node:stream";
import { recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import type { OutboundHttp } from "../../core/outbound-http.ts";
import { readBody, sendOnce } from "../../core/outbound-request.ts";
import { BAMBU_LAB_API } from "../../core/outside-addresses.ts";
import type { Region } from "./accounts.ts";

export type BambuApi = ReturnType<typeof createBambuApi>;

interface BambuAnswer {
  status: number;
  headers: IncomingHttpHeaders;
  body: string;
}

export const USER_AGENT = "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 Chrome/120";
const REQUEST_MS = 20_000;
const MAX_RETRIES = 3;

const invalidAddress = () => new Error("Invalid MakerWorld URL");
const timedOut = () => new Error("MakerWorld request timed out");

/** Asks the service that keeps the accounts and designs of MakerWorld. */
export function createBambuApi({ getAgent }: Pick<OutboundHttp, "getAgent">) {
  return { bambuRequest, bambuGet };

  /** Any status is an answer, a redirect too. */
  async function bambuRequest(
    region: Region,
    path: string,
    { body, token }: { body?: object; token?: string } = {},
  ): Promise<BambuAnswer> {
    const address = BAMBU_LAB_API[region] + path;
    if (!URL.canParse(address)) throw invalidAddress();
    // One deadline covers the whole exchange, so 20 seconds must suffice for the answer's head and
    // body together.
    const tooLate = AbortSignal.timeout(REQUEST_MS);
    // Encoded up front because Content-Length counts bytes: "é" is one character but two bytes.
    // Without a body this stays undefined, which also makes the request a GET.
    const text = body && Buffer.from(JSON.stringify(body));
    // The race settles at the deadline even if the sending hangs, and gives the caller the timeout
    // message instead of a bare abort error.
    return Promise.race([send(), once(tooLate, "abort").then(() => Promise.reject(timedOut()))]);

    async function send(): Promise<BambuAnswer> {
      const response = await sendOnce(new URL(address), {
        method: text ? "POST" : "GET",
        headers: {
          "User-Agent": USER_AGENT,
          Accept: "application/json, text/plain, */*",
          "Accept-Language": new URL(address).hostname.endsWith(".cn") ? "zh-CN,zh;q=0.9,en;q=0.8" : "en-US,en;q=0.9",
          ...(text && { "Content-Type": "application/json", "Content-Length": text.length }),
          ...(token && { Authorization: `Bearer ${token}` }),
        },
        body: text,
        agentFor: getAgent,
        timeoutMs: REQUEST_MS,
        timeoutMessage: timedOut().message,
      });
      // Ties the body to the same deadline; the stream is destroyed when it passes, so a stalled
      // download doesn't hold its connection.
      const answered = await readBody(addAbortSignal(tooLate, response));
      return { status: response.statusCode ?? 500, headers: response.headers, body: answered.toString("utf8") };
    }
  }

  /** Asks again, a little later each time, when the service is busy or in trouble. */
  async function bambuGet(region: Region, path: string, token: string): Promise<BambuAnswer> {
    for (let attempt = 0; ; attempt++) {
      const answer = await bambuRequest(region, path, { token });
      // Attempts count from 0, so at most four requests go out, and the last answer is returned
      // even if it is a failure. Errors thrown by a request are not retried.
      if (attempt === MAX_RETRIES || (answer.status !== 429 && answer.status < 500)) return answer;
      await pause(waitBeforeRetry(answer, attempt), 600);
    }
  }
}

function waitBeforeRetry({ status, headers }: Omit<BambuAnswer, "body">, attempt: number): number {
  // A missing header or one holding a date parses to NaN, which fails the test below and falls
  // back to doubling: 1, 2, then 4 seconds. "Retry-After: 5" gives 5000 ms.
  const wantedSeconds = status === 429 ? Number.parseInt(headers["retry-after"] ?? "", 10) : 0;
  return (wantedSeconds > 0 ? wantedSeconds : 2 ** attempt) * 1000;
}

/** Waits for a time that no two requests share exactly. */
export function pause(leastMs: number, spreadMs: number): Promise<void> {
  return new Promise((done) => setTimeout(done, leastMs + Math.random() * spreadMs));
}

/** An empty record for an answer that is none. */
export function readJson(text: string): UnknownRecord {
  try {
    return recordOrEmpty(JSON.parse(text));
  } catch {
    return {};
  }
}
