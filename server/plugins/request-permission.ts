import type { Request } from "express";

/**
 * What a plug-in needs for the requests to some paths: to read, to change, and to delete. Where less is named, the last
 * one serves for the rest. The first row that fits counts; whatever has none is open to every plug-in.
 */
const PERMISSIONS: readonly [paths: RegExp, read: string, change?: string, remove?: string][] = [
  [/^\/api\/plugin-storage\//, "storage:read", "storage:write"],
  [/^\/api\/plugin-assets\//, "models:read", "models:write"],
  [/^\/api\/plugin-tools\//, "agent:tools"],
  [/^\/api\/plugin-network-fetch$/, "network:fetch"],
  [/^\/api\/plugin-network-proxy$/, "network:proxy"],
  [/^\/api\/(capabilities|v1\/tasks|tasks|tasks\/.*)$/, "workflows:orchestrate"],
  [/^\/api\/agent\/memory\//, "memory:retrieve"],
  [/^\/api\/(agent|ai|workflow)\//, "agent:tools"],
  [/^\/api\/ai-classify$/, "models:write"],
  [/^\/api\/collections(\/|$)/, "collections:read", "collections:write"],
  [/^\/api\/(assets\/(remote|import)|mw\/|(printables|thingiverse|mmf|sketchfab)\/grab$)/, "models:write"],
  [/^\/api\/(eagle-import|mixed-import|scan-and-import)(\/|$)/, "models:write"],
  [/^\/api\/((models|trash|batch)(\/|$)|stats$)/, "models:read", "models:write", "models:delete"],
  [/^\/api\/events(\/|$)/, "events:subscribe", "events:emit"],
];

/**
 * What plug-ins may look at but never change, whatever their permissions: themselves, the settings, the library's upkeep,
 * and where the user's key for embeddings is sent.
 */
const CLOSED_TO_CHANGES = /^\/api\/(plugins|settings|config|admin|embed\/config)(\/|$)/;

const DELETING_ACTIONS: readonly unknown[] = ["delete", "purge"];

/** The user's accounts with other sites, at which plug-ins may not even look. */
const CLOSED = /^\/api\/(platform-auth$|auth\/)/;

/** The permission that a plug-in needs for this request; null for none. */
export function permissionForRequest(request: Pick<Request, "method" | "path" | "body">): string | null {
  const row = PERMISSIONS.find(([paths]) => paths.test(request.path));
  if (!row) return null;
  const [, read, change = read, remove = change] = row;
  if (request.method === "GET") return read;
  return isDeletion(request) ? remove : change;
}

export function isClosedToPlugins({ method, path }: Pick<Request, "method" | "path">): boolean {
  return CLOSED.test(path) || (method !== "GET" && CLOSED_TO_CHANGES.test(path));
}

function isDeletion({ method, path, body }: Pick<Request, "method" | "path" | "body">): boolean {
  return method === "DELETE" || (path.startsWith("/api/batch") && DELETING_ACTIONS.includes(body?.action));
}
