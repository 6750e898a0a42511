import type { RequestHandler } from "express";
import { expect, test, vi } from "vitest";
import { openTestLibrary } from "../../../testing/library.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { createLogs } from "../../core/logs.ts";
import { registerAuditLogRoutes } from "./audit-log.ts";
import { registerLogRoutes } from "./logs.ts";

async function startLogs() {
  const db = openTestLibrary();
  const localOnly: RequestHandler = (_req, _res, next) => next();
  const address = await serveRoutes((app) => {
    registerLogRoutes(app, { db, localOnly });
    registerAuditLogRoutes(app, { db, localOnly });
  });
  const ask = async (path: string) => (await fetch(address + path)).json() as Promise<never>;
  return { db, ask, ...createLogs(db) };
}

test("the audit trail shows who changed what, the newest first, and survives a state that is no JSON", async () => {
  const { db, ask, auditLog } = await startLogs();
  auditLog(null, "CREATE", "models", "a", null, { name: "Cube" });
  auditLog({ type: "plugin", id: "tidier" }, "UPDATE", "models", "b", { name: "Cube" }, { name: "Box" });
  db.exec("UPDATE audit_log SET before = '{' WHERE resourceId = 'b'");
  const { log } = (await ask("/api/audit-log?resource=models")) as { log: unknown[] };
  expect(log).toMatchObject([
    { actor: "tidier", actorType: "plugin", action: "UPDATE", before: null, after: { name: "Box" } },
    { actor: "user", actorType: "user", action: "CREATE", before: null, after: { name: "Cube" } },
  ]);
  expect(await ask("/api/audit-log?resourceId=a&limit=1000")).toMatchObject({ log: [{ resourceId: "a" }] });
});

test("the application log gives the newest rows, the oldest of them first", async () => {
  const { ask, appLog } = await startLogs();
  const printed = vi.spyOn(console, "error").mockImplementation(() => {});
  appLog("info", "one");
  appLog("error", "two", { code: 2 });
  appLog("fatal", "three");
  appLog("error", "four");
  expect(printed.mock.calls).toEqual([["[ERROR] two"], ["[ERROR] four"]]);
  printed.mockRestore();
  expect(await ask("/api/logs?limit=3")).toMatchObject([
    { msg: "two", data: '{"code":2}' },
    { msg: "three" },
    { msg: "four" },
  ]);
  expect(await ask("/api/logs?level=error&limit=-1")).toMatchObject([{ msg: "two" }, { msg: "four" }]);
});

test("logging into a broken library disturbs nobody", async () => {
  const { db, appLog, auditLog } = await startLogs();
  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  db.close();
  appLog("info", "lost");
  auditLog(null, "CREATE", "models", "a");
  expect(warned).toHaveBeenCalledExactlyOnceWith("[audit]", expect.any(String));
  warned.mockRestore();
});
