/*
 * Puts the memory system behind HTTP routes, to recall, list, export, pin and delete memories. The
 * handlers bring the input into shape and leave the work to memorySystem; where it reports that an
 * id matched nothing, they answer 404. Deleting everything at once has to pass localOnly first.
 */
import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { countOf } from "../../assistant/tools/tool-arguments.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";
import { queryText } from "../query-values.ts";

const MAX_RECALLED = 100;
const MAX_LISTED = 100;

/** What the assistant remembers: to look at, to pin and to forget. */
export function registerMemoryRoutes(
  app: Express,
  { localOnly, memorySystem }: Pick<RouteContext, "localOnly" | "memorySystem">,
): void {
  const all = "/api/agent/memories";
  // A function, so that a new Failure with its own stack is made for each request that needs one.
  const notFound = () => new Failure(404, "Memory not found");

  app.post("/api/agent/memory/recall", async ({ body }, res) => {
    const query = bodyText(body, "query");
    if (!query) throw new Failure(400, "query required");
    const count = countOf(body.k, { usual: 5, most: MAX_RECALLED });
    res.json({ ok: true, memories: await memorySystem.retrieveRelevant(query, count) });
  });

  app.get(all, ({ query }, res) => {
    const numberIn = (name: string) => Number.parseInt(queryText(query, name) ?? "", 10);
    // A missing or unreadable number is NaN, which || replaces as it does 0: limit=abc gives 20,
    // while limit=500 is cut to 100.
    const page = { limit: Math.min(numberIn("limit") || 20, MAX_LISTED), offset: numberIn("offset") || 0 };
    const [state, type] = [queryText(query, "state"), queryText(query, "type")];
    res.json({ ok: true, ...memorySystem.listMemories({ state, type, ...page }) });
  });

  app.get(`${all}/export`, (_req, res) => {
    // The header makes a browser save the answer under this name and not show it.
    res.set("Content-Disposition", 'attachment; filename="plivora-memories.json"');
    res.json({ exportedAt: new Date().toISOString(), memories: memorySystem.exportAll() });
  });

  app.delete(all, localOnly, (_req, res) => {
    // The deletion runs before the answer is sent, so if it throws, no ok goes out.
    res.json({ ok: true, deleted: memorySystem.deleteAllMemories() });
  });

  app.delete(`${all}/:id`, ({ params }, res) => {
    if (!memorySystem.deleteMemory(params.id)) throw notFound();
    res.json({ ok: true });
  });

  // A request without "pinned" pins the memory; false, 0 or null takes the pin away.
  app.put(`${all}/:id/pin`, ({ params, body: { pinned = true } }, res) => {
    if (!memorySystem.setPinned(params.id, Boolean(pinned))) throw notFound();
    res.json({ ok: true });
  });
}
