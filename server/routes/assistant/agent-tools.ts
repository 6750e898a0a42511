import type { Express, Request } from "express";
import { Failure } from "../../../common/failure.ts";
import { establishedCaller, interactiveUserOnly } from "../../access/caller.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";

const notJson = () =>
  new Failure(415, 'The arguments of a tool are read as JSON: the header "Content-Type: application/json" is missing.');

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
  const isEmpty = req.get("Content-Length") === "0";
  // Nobody has read the arguments then: the tool would forget them, and report success.
  if (req.is("application/json") === false && !isEmpty) throw notJson();
  return { toolName: String(req.params.name), args: req.body, actor: establishedCaller(req) };
}
