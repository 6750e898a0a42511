import { afterEach, expect, test, vi } from "vitest";
import { serveRoutes } from "../../../testing/served-app.ts";
import { registerConnectionTestRoutes } from "./connection-test.ts";

afterEach(() => {
  vi.unstubAllEnvs();
});

const place = { ip: "192.0.2.1", country: "NL", city: "Delft", org: "Example" };
const cases = [
  {
    proxy: "",
    body: JSON.stringify({ ...place, loc: "52,4" }),
    answer: { success: true, ...place, proxy: "未配置（直连）" },
  },
  { proxy: "http://proxy", body: JSON.stringify(place), answer: { success: true, ...place, proxy: "[configured]" } },
  { proxy: "", error: "connect http://me:secret@proxy/", answer: { error: "connect http://proxy/", proxy: "" } },
];

for (const { proxy, body = "", error, answer } of cases) {
  test(`the connection test with ${proxy || "no"} proxy and ${error ? "a failure" : "an answer"}`, async () => {
    vi.stubEnv("HTTPS_PROXY", "");
    vi.stubEnv("HTTP_PROXY", "");
    const httpGet = async () => {
      if (error) throw new Error(error);
      return { status: 200, body: Buffer.from(body), headers: {} };
    };
    const address = await serveRoutes((app) =>
      registerConnectionTestRoutes(app, { httpGet, readConfig: () => ({ proxy }) }),
    );
    const response = await fetch(`${address}/api/test/connection`);
    expect(response.status).toBe(error ? 500 : 200);
    expect(await response.json()).toEqual(answer);
  });
}
