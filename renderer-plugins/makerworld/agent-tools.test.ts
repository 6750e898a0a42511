/*
 * Holds the tool list against the manifest and calls the tools as the assistant would, through the
 * handlers that the started plug-in registered with its host. Arguments out of range are expected
 * to be brought into range, whereas an unknown region or a missing id has to fail.
 */
import { expect, test, vi } from "vitest";
import { API_BASE, IP_INFORMATION_URL, WEB_SITE } from "./addresses.ts";
import { MAKERWORLD_AGENT_TOOL_SPECS } from "./agent-tools.ts";
import { startPlugin } from "./host-stand-in.ts";
import manifest from "./manifest.json" with { type: "json" };

test("the manifest lists the tools and every host that the plug-in asks", () => {
  // Drops the descriptions of single parameters, which have a `type` beside them. A tool has no
  // `type`, so its own description stays and must match the manifest word for word.
  const withoutDescriptions = (_name: string, value: unknown) => {
    const { type, description, ...rest } = (value ?? {}) as { type?: unknown; description?: string };
    return typeof type === "string" && description ? { type, ...rest } : value;
  };
  const tools = JSON.parse(JSON.stringify(MAKERWORLD_AGENT_TOOL_SPECS, withoutDescriptions));
  expect(manifest.tools).toEqual(tools);
  const hosts = [...Object.values(API_BASE), ...Object.values(WEB_SITE), IP_INFORMATION_URL].map(
    (url) => new URL(url).hostname,
  );
  // The manifest may list further hosts; only a missing one fails.
  expect(manifest.networkAccess.allowedDomains).toEqual(expect.arrayContaining(hosts));
});

test("the assistant's searches stay within what the cloud allows", async () => {
  const { plugin, host } = await startPlugin({ signedIn: ["china"] });
  const search = vi.fn(async () => ({ list: [], total: 0, offset: 0, limit: 0 }));
  // Takes effect although the tools are registered already, because their handlers look the method
  // up on the plug-in at each call.
  plugin._makerWorldSearch = search;
  await host.tools.get("search")!({ query: ` ${"a".repeat(300)}`, limit: 250, offset: -5, sort: "price" });
  const page = { region: "china", limit: 100, offset: 0, sort: "likeCount" };
  expect(search).toHaveBeenLastCalledWith("a".repeat(200), page);
  await host.tools.get("search")!(null);
  expect(search).toHaveBeenLastCalledWith("", { ...page, limit: 48 });
  // Null becomes 1 and not the fallback, since `Number(null)` is 0, which is then raised to the
  // minimum.
  expect([0, 2.9, "7", "many", null].map((limit) => plugin._toolLimit(limit, 48))).toEqual([1, 2, 7, 48, 1]);
  expect([100_001, undefined].map(plugin._toolOffset)).toEqual([100_000, 0]);
});

test("the assistant hears what is wrong with its arguments", async () => {
  const { host } = await startPlugin();
  const call = (name: string, args: object) => host.tools.get(name)!(args);
  await expect(call("list_favorites", { region: "eu" })).rejects.toThrow("Unsupported MakerWorld region: eu");
  await expect(call("get_design", { id: " " })).rejects.toThrow("MakerWorld design id is required");
  // This id passes the check, so the call gets as far as the missing session.
  await expect(call("get_design", { id: "5" })).rejects.toMatchObject({ code: "MAKERWORLD_AUTH_REQUIRED" });
});
