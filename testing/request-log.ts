import express, { type RequestHandler } from "express";

interface LoggedRequest {
  method: string;
  /** The whole address, as in `https://example.com/models?page=2`; of a CONNECT the host and port. */
  url: string;
  headers: Record<string, string | string[] | undefined>;
  /** A JSON body's value, the bytes of any other; undefined without one. */
  body: unknown;
}

/** Remembers what a test's own server is asked. The layers come before its routes, which find the bodies read. */
export function createRequestLog() {
  const requests: LoggedRequest[] = [];
  const limit = "50mb";
  const log: RequestHandler = ({ method, protocol, headers, originalUrl, body }, _res, next) => {
    requests.push({ method, url: new URL(originalUrl, `${protocol}://${headers.host}`).href, headers, body });
    next();
  };
  return { requests, layers: [express.json({ limit, strict: false }), express.raw({ limit, type: () => true }), log] };
}
