import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import type { CDPSession } from "playwright-core";

/** The browser itself, or one of its pages: commands go there, events come back. */
export type DevToolsSession = Pick<CDPSession, "send" | "on" | "off" | "once">;

export interface DevTools {
  readonly browser: DevToolsSession;
  session(sessionId: string): DevToolsSession;
}

interface Message {
  id?: number;
  method?: string;
  params?: unknown;
  sessionId?: string;
  result?: unknown;
  error?: { message: string };
}

const LONGEST_MESSAGE_BYTES = 256 * 1024 * 1024;
const PAUSED_REQUEST = /^\{"method":"Fetch\.requestPaused","params":\{"requestId":"([^"]+)"/;
const SESSION = /"sessionId":"(\w+)"\}$/;

const browserGone = () => new Error("The browser has ended.");

/** Speaks with a browser over the two pipes that it was started with: JSON texts, each ended by a NUL. No port is open. */
export function createDevTools(commands: Writable, events: Readable): DevTools {
  const waiting = new Map<number, { method: string; resolve(result: unknown): void; reject(error: Error): void }>();
  const sessions = new Map<string, { emitter: EventEmitter; session: DevToolsSession }>();
  let lastId = 0;
  let hasEnded = false;

  commands.on("error", () => {}); // the end of the other pipe says the same
  onTexts(events, (text) => (text.length > LONGEST_MESSAGE_BYTES ? refuse(text) : take(JSON.parse(text.toString()))));
  events.on("close", () => {
    hasEnded = true;
    for (const { reject } of waiting.values()) reject(browserGone());
    waiting.clear();
  });
  return { browser: sessionOf(""), session: sessionOf };

  function sessionOf(sessionId: string): DevToolsSession {
    const known = sessions.get(sessionId);
    if (known) return known.session;
    const emitter = new EventEmitter().setMaxListeners(0);
    const send = (method: string, params: object = {}) => call(method, params, sessionId || undefined);
    const session = Object.assign(emitter, { send }) as unknown as DevToolsSession;
    sessions.set(sessionId, { emitter, session });
    return session;
  }

  function call(method: string, params: object, sessionId?: string): Promise<unknown> {
    if (hasEnded) return Promise.reject(browserGone());
    const id = ++lastId;
    return new Promise((resolve, reject) => {
      waiting.set(id, { method, resolve, reject });
      commands.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  /** Nothing can read so long a text. Only a request with its body makes one, and whoever sends it hears that it failed. */
  function refuse(text: Buffer): void {
    const [, requestId] = PAUSED_REQUEST.exec(text.toString("utf8", 0, 200)) ?? [];
    const [, sessionId] = SESSION.exec(text.toString("utf8", text.length - 100)) ?? [];
    call("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" }, sessionId).catch(() => {});
  }

  function take({ id, method, params, sessionId = "", result, error }: Message): void {
    if (method) {
      sessions.get(sessionId)?.emitter.emit(method, params);
      return;
    }
    const call = waiting.get(id!);
    waiting.delete(id!);
    if (error) call?.reject(new Error(`${call.method}: ${error.message}`));
    else call?.resolve(result);
  }
}

/** For commands whose failure only means that the page or the browser has gone. */
export function tell(session: DevToolsSession, ...command: Parameters<DevToolsSession["send"]>): void {
  session.send(...command).catch(() => {});
}

function onTexts(stream: Readable, callback: (text: Buffer) => void): void {
  let pieces: Buffer[] = [];
  stream.on("data", (data: Buffer) => {
    let rest = data;
    for (let end = rest.indexOf(0); end >= 0; end = rest.indexOf(0)) {
      const text = Buffer.concat([...pieces, rest.subarray(0, end)]);
      pieces = [];
      rest = rest.subarray(end + 1);
      callback(text);
    }
    if (rest.length > 0) pieces.push(rest);
  });
}
