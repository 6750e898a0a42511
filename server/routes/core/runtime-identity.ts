import type { Express } from "express";
import { currentSession, proofFor } from "../../access/runtime-identity.ts";

/** Lets the desktop shell find out whether this server, and no other, answers on its port. */
export function registerRuntimeIdentityRoute(app: Express): void {
  app.get("/api/runtime-identity", ({ query }, res) => {
    res.set("Cache-Control", "no-store");
    if (!currentSession()) {
      res.status(404).json({ error: "DESKTOP_SESSION_ABSENT" });
      return;
    }
    try {
      res.json(proofFor(query.challenge));
    } catch {
      res.status(400).json({ error: "DESKTOP_CHALLENGE_INVALID" });
    }
  });
}
