/*
 * Answers one chat message over HTTP: the route reads the body, hands it to answerChat with the
 * shared services and sends the result as JSON. An empty message is refused with 400 before the
 * assistant is asked. What fails afterwards is logged and comes back as a 500 that carries the
 * error's own text.
 */
import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { answerChat } from "../../assistant/requests/chat.ts";
import type { MemoryServices } from "../../assistant/requests/episodes.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";

type Context = MemoryServices &
  Pick<RouteContext, "db" | "appLog" | "getModelById" | "languageModel" | "policyEngine" | "workflowEngine">;

export function registerChatRoute(app: Express, ctx: Context): void {
  app.post("/api/ai/chat", async ({ body }, res) => {
    const message = bodyText(body, "message");
    if (!message) throw new Failure(400, "message required");
    const lang = bodyText(body, "lang");
    const skipMemory = Boolean(body.skipMemory);
    try {
      // isGone is a function, so that answerChat can ask at a later moment whether the connection
      // has closed meanwhile.
      res.json(await answerChat(ctx, { message, lang, skipMemory, isGone: () => res.closed }));
    } catch (error) {
      const { name, message: reason, stack } = error as Error;
      ctx.appLog("error", "Agent chat failed", { name, message: reason, stack });
      const text = reason || "Unknown Agent error";
      throw new Failure(500, text, { replyKey: "agentReply.error", replyArgs: [text] });
    }
  });
}
