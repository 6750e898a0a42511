import { createWriteStream } from "node:fs";
import { open } from "node:fs/promises";
import { type ClientRequest, type IncomingMessage, request as openRequest } from "node:http";
import { pipeline } from "node:stream/promises";
import { whenScanned } from "../../server/files/held-files.ts";
import { copiedPercent } from "./copied-percent.ts";

/** How the desktop process asks the server that runs inside it. */
export interface LocalApi {
  /** Fails with the server's own message and code when it refuses. */
  localApiJson<Answer>(method: Method, apiPath: string, payload?: unknown, options?: JsonOptions): Promise<Answer>;
  /** Sends a file as it is. `size` is what the file system has just told. */
  localApiUploadFile<Answer>(apiPath: string, filePath: string, size: number, options?: UploadOptions): Promise<Answer>;
  /** Writes what the server sends into a new file. When that fails, a part of it may be there. */
  localApiDownloadFile(apiPath: string, filePath: string, options: DownloadOptions): Promise<void>;
}

type Method = "GET" | "POST" | "PATCH" | "DELETE";

interface JsonOptions {
  signal?: AbortSignal;
  /** For how long nothing may move on the connection; 0 is for ever. */
  timeoutMs?: number;
  /** Whom the records are to name for a change that isn't the user's own. */
  actorId?: string;
}

interface UploadOptions {
  signal?: AbortSignal;
  onProgress?: (progress: UploadProgress) => void;
}

interface UploadProgress {
  phase: "uploading";
  bytes: number;
  totalBytes: number;
  percent: number;
}

interface DownloadOptions {
  signal: AbortSignal;
  onBytes: (bytes: number) => void;
}

interface Exchange<Answer> {
  method: string;
  apiPath: string;
  contentType: string;
  contentLength: number;
  /** For ever without it. */
  timeoutMs?: number;
  actorId?: string;
  timeoutMessage?: string;
  signal?: AbortSignal;
  sendBody: (request: ClientRequest) => unknown;
  readAnswer: (response: IncomingMessage) => Promise<Answer>;
}

const JSON_TIMEOUT_MS = 30_000;
const UPLOAD_TIMEOUT_MS = 30 * 60_000;
const MAX_UPLOAD_ANSWER_LENGTH = 4 * 1024 * 1024;
/** Larger than usual, since the page is told of each piece. */
const UPLOAD_PIECE_BYTES = 1024 * 1024;

const importCancelled = () => Object.assign(new Error("Import was cancelled."), { code: "IMPORT_CANCELLED" });
export const packageChanged = () =>
  Object.assign(new Error("The selected ProductPack changed before import. Select it again."), {
    code: "PRODUCTPACK_SOURCE_CHANGED",
  });
const answerTooLarge = () => new Error("Local import service response was too large.");
const invalidJson = (status: number) => new Error(`Local import service returned invalid JSON (${status}).`);
const refusal = (status: number, { error, code, detail = null }: { error?: string; code?: string; detail?: unknown }) =>
  Object.assign(new Error(error || `Local import service failed (${status}).`), {
    code: code || "LOCAL_IMPORT_SERVICE_ERROR",
    status,
    detail,
  });

/** The write token goes to one address only: under the name "localhost" another program may be listening. */
export function createLocalApi({ port, writeToken }: { port: number; writeToken: string }): LocalApi {
  return { localApiJson, localApiUploadFile, localApiDownloadFile };

  async function localApiJson<Answer>(
    method: Method,
    apiPath: string,
    payload: unknown = null,
    { signal, timeoutMs = JSON_TIMEOUT_MS, actorId }: JsonOptions = {},
  ): Promise<Answer> {
    const body = payload === null ? "" : JSON.stringify(payload);
    return exchange({
      method,
      apiPath,
      contentType: "application/json",
      contentLength: Buffer.byteLength(body),
      timeoutMs,
      timeoutMessage: "Local import service timed out.",
      actorId,
      signal,
      sendBody: (request) => request.end(body),
      readAnswer: (response) => readJson<Answer>(response),
    });
  }

  async function localApiUploadFile<Answer>(
    apiPath: string,
    filePath: string,
    size: number,
    { signal, onProgress }: UploadOptions = {},
  ): Promise<Answer> {
    return exchange({
      method: "POST",
      apiPath,
      contentType: "application/octet-stream",
      contentLength: size,
      timeoutMs: UPLOAD_TIMEOUT_MS,
      timeoutMessage: "ProductPack upload timed out.",
      signal,
      async sendBody(request) {
        const file = await whenScanned(() => open(filePath)); // the stream closes it
        await pipeline(file.createReadStream({ highWaterMark: UPLOAD_PIECE_BYTES }), reportProgress, request);
      },
      readAnswer: (response) => readJson<Answer>(response, MAX_UPLOAD_ANSWER_LENGTH),
    });

    async function* reportProgress(chunks: AsyncIterable<Buffer>) {
      let bytes = 0;
      for await (const chunk of chunks) {
        bytes += chunk.length;
        if (bytes > size) throw packageChanged(); // else the server would take the beginning for the whole
        onProgress?.({ phase: "uploading", bytes, totalBytes: size, percent: copiedPercent(bytes, size) });
        yield chunk;
      }
      if (bytes !== size) throw packageChanged(); // the server would wait for the rest
    }
  }

  async function localApiDownloadFile(
    apiPath: string,
    filePath: string,
    { signal, onBytes }: DownloadOptions,
  ): Promise<void> {
    return exchange({
      method: "GET",
      apiPath,
      contentType: "application/json",
      contentLength: 0,
      signal,
      sendBody: (request) => request.end(),
      readAnswer: async (response) => {
        if (isRefusal(response)) await readJson(response);
        else await pipeline(response, countBytes, createWriteStream(filePath, { flags: "wx" }));
      },
    });

    async function* countBytes(chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        onBytes(chunk.length);
        yield chunk;
      }
    }
  }

  async function exchange<Answer>({
    method,
    apiPath,
    signal,
    timeoutMs,
    actorId,
    ...details
  }: Exchange<Answer>): Promise<Answer> {
    const headers = {
      Accept: "application/json",
      "Content-Type": details.contentType,
      "Content-Length": details.contentLength,
      "X-Local-Token": writeToken,
      ...(actorId && { "X-Actor-Id": actorId }),
    };
    try {
      return await new Promise<Answer>((resolve, reject) => {
        // A connection of its own each time: a kept one may be closed by the server just when it is used again.
        const address = { host: "127.0.0.1", port, path: apiPath, agent: false };
        const request = openRequest({ ...address, method, headers, signal, timeout: timeoutMs }, (response) => {
          details.readAnswer(response).then(resolve, reject);
        });
        request.on("timeout", () => request.destroy(new Error(details.timeoutMessage)));
        request.on("error", reject);
        Promise.resolve(details.sendBody(request)).catch(reject);
      });
    } catch (error) {
      throw signal?.aborted ? importCancelled() : error;
    }
  }
}

async function readJson<Answer>(response: IncomingMessage, maxLength = Number.POSITIVE_INFINITY): Promise<Answer> {
  const status = response.statusCode!;
  let text = "";
  for await (const piece of response.setEncoding("utf8")) {
    text += piece;
    if (text.length > maxLength) throw answerTooLarge();
  }
  const answer = parseAnswer(text, status);
  if (isRefusal(response)) throw refusal(status, Object(answer));
  return answer as Answer;
}

function isRefusal({ statusCode }: IncomingMessage): boolean {
  return statusCode! >= 400;
}

function parseAnswer(text: string, status: number): unknown {
  try {
    return text ? JSON.parse(text) : {};
  } catch {
    throw invalidJson(status);
  }
}
