/*
 * Stores the rules by which the assistant may use tools on its own, and answers what the policy
 * engine decides about given actions. Saving and deleting run through localOnly and then userOnly
 * before their handlers, so a refused caller doesn't reach the database.
 */
import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { interactiveUserOnly } from "../../access/caller.ts";
import { deleteAutonomySetting, listAutonomySettings, saveAutonomySetting } from "../../assistant/autonomy-settings.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";

/** What the assistant may do without being asked. The rules are the user's own: nobody else can grant anything. */
export function registerPolicyRoutes(
  app: Express,
  { db, localOnly, policyEngine }: Pick<RouteContext, "db" | "localOnly" | "policyEngine">,
): void {
  const userOnly = interactiveUserOnly("change what the Agent may do by itself");

  app.get("/api/policy/settings", (_req, res) => {
    res.json(listAutonomySettings(db));
  });

  app.put("/api/policy/settings", localOnly, userOnly, ({ body }, res) => {
    const tool_pattern = bodyText(body, "tool_pattern");
    if (!tool_pattern) throw new Failure(400, "tool_pattern required");
    // Without a risk_level in the request, the engine's own level for the tool is stored, such as
    // L2 for update_model. auto_approve becomes 1 or 0 because better-sqlite3 can't bind booleans.
    saveAutonomySetting(db, {
      tool_pattern,
      risk_level: bodyText(body, "risk_level") ?? policyEngine.getRiskLevel(tool_pattern),
      auto_approve: body.auto_approve ? 1 : 0,
      scope: bodyText(body, "scope") ?? "global",
    });
    res.json({ ok: true });
  });

  app.delete("/api/policy/settings/:id", localOnly, userOnly, ({ params }, res) => {
    // Deletion reports whether a rule was there, so deleting the same id twice gives 404 the
    // second time.
    if (!deleteAutonomySetting(db, String(params.id))) throw new Failure(404, "not found");
    res.json({ ok: true });
  });

  app.post("/api/policy/evaluate", ({ body }, res) => {
    // A body without actions is evaluated as an empty list.
    res.json(policyEngine.evaluate(body.actions ?? [], { scope: bodyText(body, "scope") }));
  });
}
