import { afterEach, expect, test, vi } from "vitest";
import { ApiError, apiClient } from "./api.ts";

afterEach(() => vi.unstubAllGlobals());

function answerWith(status: number, body: string | null, contentType = "application/json; charset=utf-8") {
  const fetchStub = vi.fn(async (_path: string, _options?: RequestInit) => {
    return new Response(body, { status, headers: { "Content-Type": contentType } });
  });
  vi.stubGlobal("fetch", fetchStub);
  return fetchStub;
}

const failures = [
  { status: 404, body: '{"error":"Not found","code":"GONE"}', text: "Not found", code: "GONE" },
  { status: 409, body: '{"error":"","message":"Busy"}', text: "Busy" },
  { status: 500, body: "<h1>Oops</h1>", text: "500" },
  { status: 502, body: "null", text: "502" },
];
for (const { status, body, text, code } of failures) {
  test(`${status} ${body} is the failure "${text}"`, async () => {
    answerWith(status, body);
    const error = await apiClient.get("/api/x").catch((reason) => reason);
    expect(error).toBeInstanceOf(ApiError);
    expect(error).toMatchObject({ status, code, apiMessage: text, message: `API error ${text}: /api/x` });
  });
}

test("only JSON answers are read", async () => {
  answerWith(200, '{"total":3}');
  expect(await apiClient.get("/api/x")).toEqual({ total: 3 });
  answerWith(200, "fine", "text/plain");
  expect(await apiClient.get("/api/x")).toBeUndefined();
});

test("a body travels as JSON; a deletion without one has no header either", async () => {
  const fetchStub = answerWith(200, "{}");
  await apiClient.patch("/api/x", { rating: 5 });
  await apiClient.post("/api/x");
  await apiClient.delete("/api/x");
  const headers = { "Content-Type": "application/json" };
  expect(fetchStub.mock.calls.map(([, options]) => options)).toEqual([
    { method: "PATCH", headers, body: '{"rating":5}' },
    { method: "POST", headers, body: undefined, signal: undefined },
    { method: "DELETE" },
  ]);
});
