/*
 * Tests that interactiveUserOnly admits the user and refuses agents and plug-ins with 403. A
 * header claims an agent in each case, yet the answer depends on the request's own fields alone.
 */
import type { Request } from "express";
import { expect, test } from "vitest";
import { serveToCaller } from "../../testing/asset-library.ts";
import { interactiveUserOnly } from "./caller.ts";

const callers: [who: string, fields: Partial<Request>, status: number][] = [
  ["the user, whoever the request claims to act for", {}, 200],
  ["an agent", { trustedAgent: true }, 403],
  ["a plug-in", { pluginSession: { pluginId: "p" } as Request["pluginSession"] }, 403],
];
for (const [who, fields, status] of callers) {
  test(`what is for the user alone answers ${status} to ${who}`, async () => {
    const ask = await serveToCaller(
      (app) => {
        // Registered ahead of the route, because the guard reads these fields when the request
        // reaches it.
        app.use((req, _res, next) => {
          Object.assign(req, fields);
          next();
        });
        app.get("/", interactiveUserOnly("do this"), (_req, res) => void res.json({}));
      },
      { "X-Actor-Type": "agent" },
    );
    const body = status === 200 ? {} : { error: "Only an interactive user may do this." };
    expect(await ask("GET /")).toMatchObject({ status, body });
  });
}
