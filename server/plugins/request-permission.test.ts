import { expect, test } from "vitest";
import { isClosedToPlugins, permissionForRequest } from "./request-permission.ts";

const needs: [request: string, permission: string | null, body?: object][] = [
  ["GET /api/plugin-storage/p", "storage:read"],
  ["PUT /api/plugin-storage/p/a", "storage:write"],
  ["DELETE /api/plugin-assets/p/a", "models:write"],
  ["DELETE /api/plugin-tools/p", "agent:tools"],
  ["PUT /api/plugin-network-proxy", "network:proxy"],
  ["POST /api/v1/tasks", "workflows:orchestrate"],
  ["GET /api/v1/tasks/abc", null],
  ["POST /api/tasks/abc/cancel", "workflows:orchestrate"],
  ["POST /api/agent/memory/recall", "memory:retrieve"],
  ["GET /api/agent/memory", "agent:tools"],
  ["POST /api/ai/chat", "agent:tools"],
  ["POST /api/ai-classify", "models:write"],
  ["GET /api/collections", "collections:read"],
  ["POST /api/collections/abc", "collections:write"],
  ["GET /api/collectionsabc", null],
  ["POST /api/assets/import-preflight", "models:write"],
  ["POST /api/eagle-import", "models:write"],
  ["POST /api/mixed-import/start", "models:write"],
  ["GET /api/stats", "models:read"],
  ["PATCH /api/models/abc", "models:write"],
  ["DELETE /api/models/abc", "models:delete"],
  ["DELETE /api/trash", "models:delete"],
  ["POST /api/trash/abc/restore", "models:write"],
  ["POST /api/batch", "models:write", { action: "tag" }],
  ["POST /api/batch", "models:delete", { action: "delete" }],
  ["POST /api/batch", "models:delete", { action: "purge" }],
  ["POST /api/events", "events:emit"],
  ["GET /api/plugins", null],
];
test.each(needs)("%s needs %s", (request, permission, body) => {
  const [method = "", path = ""] = request.split(" ");
  expect(permissionForRequest({ method, path, body: body ?? {} })).toBe(permission);
});

test("no plug-in changes plug-ins, settings or the library's upkeep", () => {
  const closed = (request: string) => {
    const [method = "", path = ""] = request.split(" ");
    return isClosedToPlugins({ method, path });
  };
  const changes = [
    "DELETE /api/plugins/a",
    "POST /api/settings",
    "POST /api/config/proxy",
    "POST /api/admin/dedup",
    "POST /api/embed/config",
  ];
  expect(changes.map(closed)).toEqual([true, true, true, true, true]);
  expect(["GET /api/plugins", "GET /api/settings", "POST /api/plugins-other"].map(closed)).toEqual([
    false,
    false,
    false,
  ]);
});
