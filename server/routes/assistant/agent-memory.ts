import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { tryParse } from "../../db/asset-record.ts";
import type { RouteContext } from "../../route-context.ts";

type Entry = { key: string; value: string | null };

/** A notebook for each agent, by whatever name it gives itself. */
export function registerAgentMemoryRoutes(app: Express, { db }: Pick<RouteContext, "db">): void {
  const all = "/api/agent-memory/:agentId";
  const one = `${all}/:key`;

  app.get(all, ({ params }, res) => {
    const entries = db
      .prepare<[string], Entry>("SELECT key, value FROM agent_memory WHERE agentId = ?")
      .all(params.agentId);
    res.json(Object.fromEntries(entries.map(({ key, value }) => [key, fromJson(value)])));
  });

  app.get(one, ({ params }, res) => {
    const entry = db
      .prepare<object, Entry>("SELECT key, value FROM agent_memory WHERE agentId = :agentId AND key = :key")
      .get(params);
    if (!entry) throw new Failure(404, "Not found");
    res.json({ value: fromJson(entry.value) });
  });

  app.put(one, ({ params, body }, res) => {
    db.prepare(`
      INSERT OR REPLACE INTO agent_memory (agentId, key, value, updatedAt)
      VALUES (:agentId, :key, :value, :updatedAt)
    `).run({ ...params, value: JSON.stringify(body.value), updatedAt: new Date().toISOString() });
    res.json({ ok: true });
  });

  app.delete(one, ({ params }, res) => {
    db.prepare("DELETE FROM agent_memory WHERE agentId = :agentId AND key = :key").run(params);
    res.json({ ok: true });
  });
}

/** Older entries may be plain text. */
function fromJson(value: string | null): unknown {
  return tryParse<unknown>(value, value);
}
