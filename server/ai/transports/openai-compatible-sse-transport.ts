/*
 * Posts a JSON text to a service and collects the server-sent events of its answer until the
 * stream ends. `postSse` checks the request, sets up the parser, sends, and looks at status and
 * content type before `readEvents` feeds the body to the parser piece by piece. What goes wrong
 * while sending or reading passes through `transportFailure`, which maps it to one of the fixed
 * `SSE_TRANSPORT` errors. Events are handed over only once the whole stream has proved sound; a
 * failure discards those already read.
 */
import type { IncomingMessage } from "node:http";
import {
  anything,
  areDistinct,
  type Check,
  exactRecord,
  plainRecord,
  suchThat,
  text,
} from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { RequestTimeout, sendOnce } from "../../core/outbound-request.ts";
import { headersAmong, targetAddress, timeLimit } from "./request-parts.ts";
import { createSseDataParser, type ServerSentEvent, type SseBounds, type SseDataParser } from "./sse-data-parser.ts";

interface SseRequest {
  targetUrl: string;
  headers?: Readonly<Record<string, string>>;
  /** JSON. */
  body: string;
  /** How long nothing may happen on the line. */
  timeoutMs: number;
  parserBounds?: SseBounds;
}

export interface SseTransport {
  /** Answers when the stream has come to its end. */
  postSse(request: SseRequest): Promise<{ readonly events: readonly ServerSentEvent[] }>;
}

const failures = fixedFailures("SSE_TRANSPORT", {
  REQUEST_INVALID: "SSE transport request is invalid.",
  PARSER_ERROR: "SSE transport response is invalid.",
  REQUEST_ERROR: "SSE transport request failed.",
  TIMEOUT: "SSE transport request timed out.",
  SOCKET_ERROR: "SSE transport connection failed.",
  HTTP_ERROR: "SSE transport request failed.",
  CONTENT_TYPE_INVALID: "SSE transport content type is invalid.",
  TRUNCATED: "SSE transport response is truncated.",
  RESOURCE_LIMIT: "SSE transport response exceeds its resource limit.",
});
/** What the parser's failures mean; any other is an invalid answer. */
const PARSER_FAILURES: Partial<Record<string, keyof typeof failures>> = {
  SSE_PARSER_TRUNCATED: "TRUNCATED",
  SSE_PARSER_LINE_TOO_LARGE: "RESOURCE_LIMIT",
  SSE_PARSER_EVENT_TOO_LARGE: "RESOURCE_LIMIT",
  SSE_PARSER_TOTAL_TOO_LARGE: "RESOURCE_LIMIT",
  SSE_PARSER_TOO_MANY_EVENTS: "RESOURCE_LIMIT",
};

/**
 * Any parameters may follow, with plain or quoted values: `text/event-stream; charset=utf-8`
 * matches, while `text/event-streaming` or a bare `;` at the end doesn't.
 */
const EVENT_STREAM =
  /^\s*text\/event-stream\s*(?:;\s*[\w!#$%&'*+.^`|~-]+\s*=\s*(?:[\w!#$%&'*+.^`|~-]+|"[ !#-:<-~]*")\s*)*$/i;

/** Answers the text as it is. */
const json: Check<string> = (value) => {
  // The parsed value is dropped; parsing is done only because it throws on text that isn't JSON.
  const written = text()(value);
  JSON.parse(written);
  return written;
};

/** Of two logins, nobody could tell which one is meant. */
const eachOnce = suchThat(plainRecord, (headers) =>
  areDistinct(Object.keys(headers).map((name) => name.toLowerCase())),
);
const readHeaders = headersAmong("authorization", "accept");

/**
 * The bounds are checked here by name alone, their values by `createSseDataParser`. So an unknown
 * name ends as REQUEST_INVALID, but `maxEvents: 0` as PARSER_ERROR.
 */
const readRequest = exactRecord(
  { targetUrl: targetAddress("http:", "https:"), body: json, timeoutMs: timeLimit },
  {
    // `eachOnce` has to come first: `readHeaders` puts names in small letters, and of
    // `Authorization` and `authorization` the later would silently win.
    headers: (value) => readHeaders(eachOnce(value)),
    parserBounds: exactRecord({}, { maxEventBytes: anything, maxTotalBytes: anything, maxEvents: anything }),
  },
);

/** Asks services that answer in a stream of events. Its failures name neither the service nor what was said. */
export function createOpenAiCompatibleSseTransport(): SseTransport {
  return Object.freeze({ postSse });
}

async function postSse(request: SseRequest) {
  const {
    targetUrl,
    headers = {},
    body,
    timeoutMs,
    parserBounds,
  } = orFail(failures.REQUEST_INVALID, () => readRequest(request));
  // Made before anything is sent, so that impossible bounds cost no request.
  const parser = orFail(failures.PARSER_ERROR, () => createSseDataParser(parserBounds as SseBounds));
  // Content-Length counts bytes, and a text may have fewer characters than bytes.
  const bytes = Buffer.from(body);
  const response = await orFail(transportFailure, () =>
    sendOnce(targetUrl, {
      method: "POST",
      headers: {
        "Content-Type": "application/json",
        "Content-Length": bytes.length,
        Accept: headers.accept || "text/event-stream",
        ...(headers.authorization && { Authorization: headers.authorization }),
      },
      body: bytes,
      agentFor: () => undefined,
      timeoutMs,
      timeoutMessage: "The model's service says nothing.",
    }),
  );
  const refusal = refusalOf(response);
  if (refusal) {
    // Nobody will read this body, and left alone it would hold on to its connection.
    response.destroy();
    throw refusal;
  }
  return Object.freeze({ events: await orFail(transportFailure, () => readEvents(response, parser)) });
}

/**
 * The status goes first, so a 429 with a JSON body is reported with its status and not for its
 * content type. Redirects aren't followed: a 302 is a refusal too.
 */
function refusalOf({ statusCode: status = 0, headers }: IncomingMessage): Error | null {
  if (status < 200 || status > 299) return Object.assign(failures.HTTP_ERROR(), { status });
  return EVENT_STREAM.test(headers["content-type"] ?? "") ? null : failures.CONTENT_TYPE_INVALID();
}

async function readEvents(response: IncomingMessage, parser: SseDataParser): Promise<readonly ServerSentEvent[]> {
  const events: ServerSentEvent[] = [];
  // When the parser throws, leaving the loop also destroys the response, so the rest isn't
  // received.
  for await (const piece of response) events.push(...parser.push(piece));
  // Throws if the stream stopped within a line or an event, which would otherwise pass for a
  // shorter answer.
  parser.finish();
  return Object.freeze(events);
}

/**
 * Parser codes are looked up first: `SSE_PARSER_TOO_MANY_EVENTS` becomes RESOURCE_LIMIT, and
 * `SSE_PARSER_INVALID`, which isn't in the table, becomes PARSER_ERROR. What is neither a timeout
 * nor a TypeError counts as a failure of the connection.
 */
function transportFailure(cause: unknown): Error {
  const { code = "" } = cause as { code?: string };
  if (code.startsWith("SSE_PARSER_")) return failures[PARSER_FAILURES[code] ?? "PARSER_ERROR"]();
  if (cause instanceof RequestTimeout) return failures.TIMEOUT();
  // Node refuses some characters in headers before it sends anything.
  return cause instanceof TypeError ? failures.REQUEST_ERROR() : failures.SOCKET_ERROR();
}
