import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import express, { type Express } from "express";
import { readJsonBody } from "../server/core/json-body.ts";
import { registerFinalAnswers } from "../server/routes/final-answers.ts";
import { afterUse } from "./after-use.ts";

/** Serves until the test ends, or the file's last one when it is called outside of a test; answers the address. */
export async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener);
  // Else it may close a connection just when the next request is sent on it: on a busy machine seconds lie between two.
  server.keepAliveTimeout = 0;
  await once(server.listen(0, "127.0.0.1"), "listening");
  afterUse(() => {
    server.close();
    server.closeAllConnections();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** Serves the routes that a test registers, with bodies and queries read, and failures answered, as in the real server. */
export function serveRoutes(register: (app: Express) => void): Promise<string> {
  const app = express();
  app.set("query parser", "simple");
  app.use(...readJsonBody);
  register(app);
  registerFinalAnswers(app, { appLog: () => {} });
  return serve(app);
}
