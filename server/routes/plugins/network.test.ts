import { expect, test } from "vitest";
import { openOutsideWorld, sendEndlessly } from "../../../testing/outside-world.ts";
import { writePlugin } from "../../../testing/plugin-package.ts";
import { openPluginProgram } from "../../../testing/plugin-program.ts";
import { registerPluginNetworkRoutes } from "./network.ts";

const SHOPPER = {
  id: "shopper",
  permissions: ["network:fetch", "network:proxy"],
  networkAccess: { allowedDomains: ["*.shop.example"] },
};

async function openShopper() {
  const program = await openPluginProgram(registerPluginNetworkRoutes);
  const askAsPlugin = await program.runPlugin(SHOPPER);
  const load = (url: string, request?: object) => askAsPlugin("POST /api/plugin-network-fetch", { url, ...request });
  return { ...program, askAsPlugin, load };
}

test("a plug-in reaches the hosts that its manifest names, and gets their answers as they are", async () => {
  const outside = await openOutsideWorld();
  const shop = outside.host("api.shop.example");
  shop.post("/orders", (req, res) => void res.cookie("a", "1").cookie("b", "2").status(201).send(`got ${req.body}`));
  shop.get("/old", (_req, res) => res.redirect("https://elsewhere.example/"));
  const { load, db } = await openShopper();

  const secretAddress = "https://user:password@api.shop.example/orders?key=secret#part";
  const bodyBase64 = Buffer.from("päckchen").toString("base64");
  const sent = { method: "POST", headers: { "content-type": "text/plain", "user-agent": "Shopper" }, bodyBase64 };
  const { body } = await load(secretAddress, sent);
  expect(body).toMatchObject({ status: 201, headers: { "set-cookie": [expect.any(String), expect.any(String)] } });
  expect(Buffer.from(body.bodyBase64, "base64").toString()).toBe("got päckchen");
  expect(outside.requests[0]!.headers).toMatchObject({ "user-agent": "Shopper" });
  expect(JSON.parse(db.prepare<[], string>("SELECT after FROM audit_log").pluck().get()!)).toEqual({
    url: "https://api.shop.example/orders",
    method: "POST",
    status: 201,
  });

  const redirect = (await load("https://api.shop.example/old")).body;
  expect(redirect).toMatchObject({ status: 302, headers: { location: "https://elsewhere.example/" } });
  expect(outside.requests).toHaveLength(2);
});

test("other hosts, other schemes and endless answers are refused", async () => {
  const outside = await openOutsideWorld();
  outside.host("shop.example").get("/endless", (_req, res) => sendEndlessly(res));
  const { load, ask, root } = await openShopper();
  const refusals: [url: string, status: number, error: string][] = [
    ["", 400, "url required"],
    ["shop", 400, "Invalid url"],
    ["https://myshop.example/", 403, `"myshop.example" is not in "shopper"'s networkAccess.allowedDomains`],
    ["ftp://shop.example/", 502, "Only http/https URLs are allowed"],
    ["https://shop.example/endless", 502, "Response too large"],
  ];
  for (const [url, status, error] of refusals) {
    expect([url, await load(url)]).toMatchObject([url, { status, body: { error } }]);
  }
  expect((await load("https://shop.example/", { method: "CONNECT" })).status).toBe(502);
  expect(await ask("POST /api/plugin-network-fetch", { url: "https://shop.example/" })).toMatchObject({
    status: 403,
    body: { error: "Only renderer plugins may use network.fetch." },
  });
  // What the manifest says now counts, whatever it said when the session began.
  writePlugin(`${root}/shopper`, { manifest: { ...SHOPPER, permissions: [] } });
  expect((await load("https://shop.example/")).body.error).toBe(
    'Plugin "shopper" does not have network:fetch permission',
  );
});

test("a plug-in that may do so sets the way to the outside for the whole program", async () => {
  const { askAsPlugin, ask, readConfig } = await openShopper();
  const set = (proxy: string) => askAsPlugin("PUT /api/plugin-network-proxy", { proxy });
  expect((await set(" http://proxy.example:3128 ")).body).toEqual({ ok: true, proxy: "http://proxy.example:3128" });
  expect(readConfig().proxy).toBe("http://proxy.example:3128");
  expect(await set("socks://proxy.example")).toMatchObject({ status: 400 });
  expect((await askAsPlugin("GET /api/plugin-network-proxy")).body).toEqual({ proxy: "http://proxy.example:3128" });
  expect((await set("")).body).toEqual({ ok: true, proxy: "" });
  expect((await ask("PUT /api/plugin-network-proxy", { proxy: "" })).status).toBe(403);
});
