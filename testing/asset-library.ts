/*
 * Builds the context that asset routes work with around a fresh library, and serves routes over
 * HTTP to a function that tests call. The services share one database and one set of folders,
 * while events and preview requests land in arrays that a test can read afterwards.
 */
import type { Express } from "express";
import { createRequestBoundary, readActor } from "../server/access/request-boundary.ts";
import type { PreviewRequest } from "../server/assets/asset-pipeline.ts";
import { createAssetServices } from "../server/assets/asset-services.ts";
import { createPluginAssetAudit } from "../server/assets/asset-write-audit.ts";
import type { EmitEvent } from "../server/core/event-bus.ts";
import { createLogs } from "../server/core/logs.ts";
import { createOutboundHttp } from "../server/core/outbound-http.ts";
import { createModelCodeMaker } from "../server/db/asset-code.ts";
import { createSidecarWriter } from "../server/db/metadata-sidecar.ts";
import { createLibraryFolder } from "./folders.ts";
import { openTestLibrary } from "./library.ts";
import { serveRoutes } from "./served-app.ts";

/** An empty library with the services that the asset routes use. Events and wanted previews are only noted. */
export function openAssetLibrary() {
  const db = openTestLibrary();
  const { dataDir, dirs } = createLibraryFolder();
  const events: [type: string, payload: unknown][] = [];
  const previews: PreviewRequest[] = [];
  // Keeps type and payload in order of arrival; the actor is dropped.
  const emitEvent: EmitEvent = (type, _actorType, _actorId, payload) => events.push([type, payload]);
  return {
    db,
    DIRS: dirs,
    DATA_DIR: dataDir,
    events,
    previews,
    emitEvent,
    schedulePreview: (request: PreviewRequest) => void previews.push(request),
    // Lets every request through, unlike `csrfGuard`, which comes from the server's own request
    // boundary.
    localOnly: (_req: unknown, _res: unknown, next: () => void) => next(),
    csrfGuard: createRequestBoundary({ port: 3456, readConfig: () => ({}), allowsDevelopmentPage: false }).csrfGuard,
    generateModelCode: createModelCodeMaker(db),
    writeMetadata: createSidecarWriter(db, dirs),
    recordPluginAssetWrite: createPluginAssetAudit(db),
    ...createLogs(db),
    ...createAssetServices({ db, DIRS: dirs }),
    ...createOutboundHttp(() => ({})),
  };
}

/** Serves routes, and answers a function that asks them: `await ask("PATCH /api/models/a", { name: "Dragon" })`. */
export async function serveToCaller(register: (app: Express) => void, headers: Record<string, string> = {}) {
  const address = await serveRoutes((app) => {
    // Express runs handlers in the order of registration, so this must precede the routes for them
    // to run after it.
    app.use(readActor);
    register(app);
  });
  return async function ask(request: string, body?: object, ownHeaders?: Record<string, string>) {
    // "PATCH /api/models/a" splits into method and path; a space within the path would cut off the
    // rest, so it must be encoded.
    const [method, path] = request.split(" ") as [string, string];
    // Later headers win under the same spelling: those of the call, then those of `serveToCaller`,
    // then the JSON content type.
    const response = await fetch(address + path, {
      method,
      headers: { "Content-Type": "application/json", ...headers, ...ownHeaders },
      body: body && JSON.stringify(body),
    });
    // An empty response gives a `null` body; text that isn't JSON makes the call reject.
    return { status: response.status, headers: response.headers, body: JSON.parse((await response.text()) || "null") };
  };
}
