/*
 * Serializes a table of failures and compares each answer with the expected status and error. The
 * rows cover a refusal below 500, a hidden and an exposed server failure, and a plain Error. The
 * body is then checked to have no keys but the two listed.
 */
import { expect, test } from "vitest";
import { AppError, serializeAppError } from "./app-error.ts";

const hidden = "Internal server error";
const failures = [
  {
    name: "a refusal keeps its message and details",
    error: new AppError({ code: "scope_forbidden", message: "No.", status: 403, details: null }),
    answer: { status: 403, error: { code: "scope_forbidden", message: "No.", details: null } },
  },
  {
    name: "a server failure keeps its code alone",
    error: new AppError({ code: "busy", message: "secret", status: 503, details: { path: "x" } }),
    answer: { status: 503, error: { code: "busy", message: hidden } },
  },
  {
    name: "a server failure that was raised to be shown is shown",
    error: new AppError({ message: "shown", expose: true }),
    answer: { status: 500, error: { code: "internal_error", message: "shown" } },
  },
  {
    name: "any other error tells nothing",
    error: new Error("secret"),
    answer: { status: 500, error: { code: "internal_error", message: hidden } },
  },
];
for (const { name, error, answer } of failures) {
  test(name, () => {
    const { status, body } = serializeAppError(error, { requestId: "" });
    // Strict equality tells a missing details key from one set to undefined, and keeps null
    // distinct.
    expect({ status, error: body.error }).toStrictEqual(answer);
    expect(Object.keys(body)).toEqual(["contractVersion", "error"]);
  });
}
