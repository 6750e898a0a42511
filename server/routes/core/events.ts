import type { Express } from "express";
import { createEventStreams, MAX_EVENT_STREAMS } from "../../core/event-stream.ts";
import { listEvents } from "../../core/stored-events.ts";
import type { RouteContext } from "../../route-context.ts";
import { queryLimit, queryText } from "../query-values.ts";

export function registerEventRoutes(app: Express, ctx: Pick<RouteContext, "db" | "_inMemBus" | "csrfGuard">): void {
  const openEventStream = createEventStreams({ db: ctx.db, bus: ctx._inMemBus });

  app.get("/api/events", ({ query }, res) => {
    const since = queryText(query, "since") || undefined;
    const type = queryText(query, "type") || undefined;
    const beforeId = Number(queryText(query, "beforeId")) || undefined;
    const limit = queryLimit(query, { usual: 100, most: 500 });
    res.json({ events: listEvents(ctx.db, { since, type, beforeId, limit }) });
  });

  app.get("/api/events/recent", ({ url }, res) => {
    res.redirect(`/api/events?${new URL(url, "http://localhost").searchParams}`);
  });

  app.get("/api/events/stream", ctx.csrfGuard, (req, res) => {
    if (openEventStream(res, req.get("Last-Event-ID"))) return;
    res.status(429).json({ error: "SSE connection limit reached", limit: MAX_EVENT_STREAMS });
  });
}
