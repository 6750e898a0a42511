import { expect, test, vi } from "vitest";
import { openOutsideWorld } from "../../testing/outside-world.ts";
import { buildCrashReport, reportCrash } from "./crash-reporter.ts";

test("a crash is told without secrets, and only with the user's consent", async () => {
  const { host, requests } = await openOutsideWorld();
  host("crash-reports.plivora.invalid").post("/report", (_req, res) => void res.status(500).end());
  const error = new Error("GET https://ada:pw@site.example/a?token=1 failed in /home/ada/models");
  await reportCrash("server", error, () => false);
  await reportCrash("server", error, () => true);
  expect(requests).toHaveLength(1);
  const [{ method, url, body }] = requests as [(typeof requests)[number]];
  expect([method, url]).toEqual(["POST", "https://crash-reports.plivora.invalid/report"]);
  expect(Object.keys(body as object)).toEqual([
    "version",
    "channel",
    "platform",
    "processType",
    "message",
    "stack",
    "timestamp",
  ]);
  expect(body).toMatchObject({
    processType: "server",
    message: "GET https://site.example/a failed in /home/[user]/models",
  });
});

test("texts are cut only after their secrets are gone", () => {
  const { message, stack } = buildCrashReport({
    message: `${"a".repeat(1990)} token=${"s".repeat(50)}`,
    stack: "b".repeat(20_000),
  });
  expect(message.slice(1990)).toBe(" token=[re");
  expect(stack).toHaveLength(8000);
});

test("what can't be reported is no second crash", async () => {
  const hostile = Object.defineProperty({}, "message", { get: () => vi.fn()("") ?? fail() });
  const fail = () => {
    throw new Error("unreadable");
  };
  await reportCrash("main", hostile, () => true);
  await reportCrash("main", new Error("a"), fail);
});
