import type { Express, Request } from "express";
import { establishedCaller, interactiveUserOnly } from "../../access/caller.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";

/** The assistant's tools, for the page, plug-ins and other programs. The body of a call holds its arguments. */
export function registerAgentToolRoutes(
  app: Express,
  { toolGateway, localOnly }: Pick<RouteContext, "toolGateway" | "localOnly">,
): void {
  const one = "/api/agent/tools/:name";

  app.get("/api/agent/tools", (_req, res) => {
    res.json({ tools: toolGateway.listTools() });
  });

  app.post(`${one}/preview`, localOnly, (req, res) => {
    res.json(toolGateway.previewTool(readCall(req)));
  });

  app.post(one, async (req, res) => {
    const answer = await toolGateway.callTool(readCall(req));
    res.status(answer.ok ? 200 : 409).json(answer);
  });

  app.post(`${one}/confirm`, localOnly, interactiveUserOnly("confirm an Agent tool call"), async (req, res) => {
    const { toolName, actor } = readCall(req);
    const confirmationId = bodyText(req.body, "confirmationId") ?? "";
    const confirmationToken = bodyText(req.body, "confirmationToken") ?? "";
    const result = await toolGateway.confirmTool(toolName, { confirmationId, confirmationToken }, actor);
    res.json({ ok: true, result, confirmationId });
  });

  // What plug-ins answer comes over the desktop's bridge alone: no request ends a call or a job of theirs.
  app.post(["/api/internal/tool-result", "/api/internal/job-done"], localOnly, (_req, res) => {
    res.status(403).json({ ok: false });
  });
}

function readCall(req: Request) {
  return { toolName: String(req.params.name), args: req.body, actor: establishedCaller(req) };
}
