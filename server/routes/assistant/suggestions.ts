/*
 * Lists the suggestions kept in the database and ends them, either by carrying out one of their
 * actions or by dismissing them. Resolving looks up the stored work, picks an action by its place,
 * does it, marks the suggestion and then emits an event. An action meant just for looking returns
 * the affected ids instead and changes nothing.
 */
import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { numberOf } from "../../../common/product/loose-values.ts";
import { carryOut, isForTheEyes } from "../../assistant/proactive/suggested-work.ts";
import {
  findSuggestedWork,
  listSuggestions,
  markDismissed,
  markResolved,
} from "../../assistant/proactive/suggestions.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";
import { queryText } from "../query-values.ts";

type Context = Pick<
  RouteContext,
  | "db"
  | "BUILTIN_TOOLS"
  | "emitEvent"
  | "auditLog"
  | "writeMetadata"
  | "recordPluginAssetWrite"
  | "getModelById"
  | "syncModelTags"
>;

/** What the assistant suggests by itself, until somebody has it done or dismisses it. */
export function registerSuggestionRoutes(app: Express, ctx: Context): void {
  const { db, emitEvent } = ctx;
  const all = "/api/agent/suggestions";

  app.get(all, ({ query }, res) => {
    res.json(listSuggestions(db, queryText(query, "status") || "pending"));
  });

  // `action` is the place of one of the suggested actions; without it the first one is meant.
  app.post(`${all}/:id/resolve`, async ({ params: { id }, body }, res) => {
    const work = findSuggestedWork(db, id);
    if (!work) throw new Failure(404, "Not found");
    const { actions, affectedIds } = work;
    const place = numberOf(body?.action) ?? 0;
    const action = actions[place];
    // Place 0 may be empty: a suggestion without actions is then marked resolved with nothing to
    // carry out, while place 2 of two actions is refused.
    if (!action && place !== 0) throw new Failure(400, "No such action");
    if (action && isForTheEyes(action)) {
      res.json({ ok: true, affectedIds }); // nothing is done yet, so the suggestion stays
      return;
    }
    // Carried out before it is marked, so a failure here keeps the suggestion from being marked as
    // resolved.
    if (action) await carryOut(ctx, action, affectedIds);
    markResolved(db, id);
    emitEvent("agent.suggestion.resolved", "user", "resolver", { id });
    res.json({ ok: true });
  });

  app.post(`${all}/:id/dismiss`, ({ params: { id }, body }, res) => {
    const reason = bodyText(body, "reason") || "unspecified";
    markDismissed(db, id, reason);
    emitEvent("agent.suggestion.dismissed", "user", "user", { id, reason });
    res.json({ ok: true });
  });
}
