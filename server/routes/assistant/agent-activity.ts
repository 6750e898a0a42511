import type { Express, Request } from "express";
import { establishedCaller } from "../../access/caller.ts";
import { listPluginAssetWrites } from "../../assets/asset-write-audit.ts";
import { listToolLogs, TOOL_LOG_STATES } from "../../assistant/tool-log.ts";
import { listFamilies } from "../../core/stored-events.ts";
import { tryParse } from "../../db/asset-record.ts";
import type { RouteContext } from "../../route-context.ts";
import { queryLimit, queryText } from "../query-values.ts";

const FAMILIES = ["model", "agent", "workflow"];

/** What assistants and plug-ins have done in the library. */
export function registerAgentActivityRoutes(
  app: Express,
  { db, localOnly }: Pick<RouteContext, "db" | "localOnly">,
): void {
  app.get("/api/agent/events", ({ query }, res) => {
    const wanted = FAMILIES.filter((family) => queryText(query, "type") === `${family}.*`);
    const limit = queryLimit(query, { usual: 100, most: 200 });
    const events = listFamilies(db, wanted.length > 0 ? wanted : FAMILIES, limit);
    res.json({
      events: events.map(({ id, ts, type, actorType, actorId, payload }) => ({
        id,
        type,
        actor_type: actorType,
        actor_id: actorId,
        payload_json: payload,
        created_at: ts,
        subject_uri: null,
        causation_id: null,
        payload: tryParse<unknown>(payload as string | null, {}),
      })),
    });
  });

  app.get("/api/agent/tool-logs", localOnly, (req, res) => {
    const { query } = req;
    const logs = listToolLogs(db, {
      pluginId: visiblePlugin(req),
      toolName: trimmed(query, "toolName"),
      status: oneOf(TOOL_LOG_STATES, query),
      since: Math.max(Number.parseInt(trimmed(query, "since"), 10) || 0, 0),
      limit: queryLimit(query, { usual: 50, most: 200 }),
    });
    res.json({ logs });
  });

  app.get("/api/agent/asset-write-audit", localOnly, (req, res) => {
    const { query } = req;
    const writes = listPluginAssetWrites(db, {
      pluginId: visiblePlugin(req),
      operation: trimmed(query, "operation"),
      resource: trimmed(query, "resource"),
      resourceId: trimmed(query, "resourceId"),
      status: oneOf(["succeeded", "failed"], query),
      limit: queryLimit(query, { usual: 50, most: 200 }),
    });
    res.json({ writes });
  });
}

/** A plug-in only sees what it did itself. */
function visiblePlugin(req: Request): string {
  const caller = establishedCaller(req);
  return caller.type === "plugin" ? caller.id : trimmed(req.query, "pluginId");
}

function oneOf(states: readonly string[], query: Request["query"]): string {
  const status = trimmed(query, "status");
  return states.includes(status) ? status : "";
}

function trimmed(query: Request["query"], name: string): string {
  return queryText(query, name)?.trim() ?? "";
}
