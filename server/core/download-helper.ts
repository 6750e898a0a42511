import { createWriteStream, type WriteStream } from "node:fs";
import { rm } from "node:fs/promises";
import type { Agent, IncomingMessage, OutgoingHttpHeaders } from "node:http";
import { pipeline } from "node:stream/promises";
import { renameWhenFree } from "../files/held-files.ts";
import { addressWithoutSecrets } from "./diagnostic-redaction.ts";
import { drain, sendFollowingRedirects } from "./outbound-request.ts";
import { lookUpOutside, requireOutsideHost } from "./own-network.ts";

export interface DownloadOptions {
  agent?: Agent;
  headers?: OutgoingHttpHeaders;
  /** How long nothing may arrive. */
  timeoutMs?: number;
  maxBytes?: number;
  /** Ends the download, whatever it is waiting for. */
  signal?: AbortSignal;
  /** How often a server error, a time-out or a reset connection is tried again. */
  retries?: number;
  /** Throws to refuse an address; asked for the first one and for every redirect. */
  validateUrl?: (url: string) => void | Promise<void>;
  /** The address comes from a stranger, who mustn't reach this computer or its own network. */
  outsideOnly?: boolean;
}

type DownloadErrorCode = "DOWNLOAD_TOO_LARGE" | "DOWNLOAD_ABORTED" | "DOWNLOAD_INCOMPLETE";

class DownloadError extends Error {
  override readonly name = "DownloadError";
  readonly code?: DownloadErrorCode;
  /** The status of an answer other than 200. */
  readonly status?: number;

  constructor(message: string, { code, status }: { code?: DownloadErrorCode; status?: number }) {
    super(message);
    if (code) this.code = code;
    if (status) this.status = status;
  }
}

const refused = (status: number) => new DownloadError(`HTTP ${status}`, { status });
const tooLarge = (maxBytes: number) =>
  new DownloadError(`Download exceeds the ${maxBytes} byte limit.`, { code: "DOWNLOAD_TOO_LARGE" });
const cutOff = () => new DownloadError("Download response aborted", { code: "DOWNLOAD_ABORTED" });
const incomplete = () => new DownloadError("Download stream closed before completion", { code: "DOWNLOAD_INCOMPLETE" });

/** Puts the file at an address to `destPath`, which holds either the whole of it or what it held before. */
export async function downloadFile(url: string, destPath: string, options: DownloadOptions = {}): Promise<void> {
  const { retries = 0 } = options;
  for (let attempt = 0; ; attempt++) {
    try {
      return await downloadOnce(url, destPath, options);
    } catch (error) {
      if (attempt >= retries || !isPassing(error as DownloadError)) throw error;
      const delayMs = 2 ** attempt * 1500 + Math.random() * 1000;
      const seconds = (delayMs / 1000).toFixed(1);
      console.warn(`[download] 失败 (${(error as Error).message}) — ${seconds}s 后重试: ${addressWithoutSecrets(url)}`);
      await new Promise((done) => setTimeout(done, delayMs));
    }
  }
}

async function downloadOnce(url: string, destPath: string, options: DownloadOptions): Promise<void> {
  const {
    agent,
    headers = {},
    timeoutMs = 120_000,
    maxBytes = Number.POSITIVE_INFINITY,
    validateUrl,
    outsideOnly = false,
    signal,
  } = options;
  const response = await sendFollowingRedirects(url, {
    method: "GET",
    headers,
    agentFor: () => agent,
    maxRedirects: 6,
    timeoutMs,
    timeoutMessage: "Download timeout",
    async validateUrl(hop) {
      if (outsideOnly) requireOutsideHost(hop);
      await validateUrl?.(hop);
    },
    lookup: outsideOnly ? lookUpOutside : undefined,
    signal,
  });
  if (response.statusCode !== 200) {
    drain(response);
    throw refused(response.statusCode!);
  }
  const partPath = `${destPath}.part`;
  const file = createWriteStream(partPath);
  try {
    await pipeline(response, (chunks: AsyncIterable<Buffer>) => limitBytes(chunks, maxBytes), file);
    await renameWhenFree(partPath, destPath);
  } catch (error) {
    await untilClosed(file);
    await rm(partPath, { force: true });
    throw nameFailure(error as NodeJS.ErrnoException, response);
  }
}

async function* limitBytes(chunks: AsyncIterable<Buffer>, maxBytes: number) {
  let received = 0;
  for await (const chunk of chunks) {
    received += chunk.length;
    if (received > maxBytes) throw tooLarge(maxBytes);
    yield chunk;
  }
}

/** Windows keeps an open file locked, so it can't be removed earlier. */
async function untilClosed(file: WriteStream): Promise<void> {
  if (!file.closed) await new Promise<void>((done) => file.once("close", done));
}

function nameFailure(error: NodeJS.ErrnoException, response: IncomingMessage): Error {
  if (error.code === "ECONNRESET" && !response.complete) return cutOff();
  if (error.code === "ERR_STREAM_PREMATURE_CLOSE") return response.complete ? incomplete() : cutOff();
  return error;
}

/** Whether the same request may succeed a little later. */
function isPassing({ status = 0, message }: DownloadError): boolean {
  return status >= 500 || /timeout/i.test(message) || message.includes("ECONNRESET");
}
