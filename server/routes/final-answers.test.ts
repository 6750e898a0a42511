import express from "express";
import { expect, test } from "vitest";
import { Failure } from "../../common/failure.ts";
import { serve } from "../../testing/served-app.ts";
import { registerFinalAnswers } from "./final-answers.ts";

async function failWith(error: unknown, { hasBegun = false } = {}) {
  const logged: string[] = [];
  const app = express();
  app.get("/", (_req, res) => {
    if (hasBegun) res.write("half");
    throw error;
  });
  registerFinalAnswers(app, { appLog: (_level, message) => logged.push(message) });
  const response = await fetch(await serve(app));
  const answer = response.text().then(JSON.parse, () => "cut off");
  return { status: response.status, answer: await answer, logged };
}

const pending = [{ itemId: "a" }];
const unparsable = Object.assign(new SyntaxError("Unexpected end"), { statusCode: 400, expose: true });
const errors = [
  { what: "a failure", error: new Failure(404, "No such asset."), status: 404, answer: { error: "No such asset." } },
  {
    what: "a failure with members",
    error: new Failure(409, "Not yet.", { code: "PENDING", detail: null, pending }),
    status: 409,
    answer: { error: "Not yet.", code: "PENDING", detail: null, pending },
  },
  {
    what: "a body that doesn't parse",
    error: unparsable,
    status: 500,
    answer: { error: "Unexpected end" },
    logs: true,
  },
];
for (const { what, error, status, answer, logs = false } of errors) {
  test(`${what} is answered with ${status} and ${logs ? "a" : "no"} row in the log`, async () => {
    expect(await failWith(error)).toEqual({ status, answer, logged: logs ? [`GET /: ${error.message}`] : [] });
  });
}

test("a failure that comes too late to be answered is logged", async () => {
  const late = await failWith(new Failure(404, "Gone."), { hasBegun: true });
  expect(late).toEqual({ status: 200, answer: "cut off", logged: ["GET /: Gone."] });
});
