/*
 * Tests how tools are registered and removed, and for whom. Requests go out as the plug-in
 * `tidier`, which may touch only its own tools, and as the user, who may register tools for any
 * plug-in. The table of tool specs shows what was really stored.
 */
import { expect, test } from "vitest";
import { openPluginProgram } from "../../../testing/plugin-program.ts";
import { registerPluginToolRoutes } from "./tools.ts";

test("tools are stored under their plug-in's name, whatever their descriptions say", async () => {
  const { db, ask, runPlugin } = await openPluginProgram(registerPluginToolRoutes);
  const askAsPlugin = await runPlugin({ id: "tidier", permissions: ["agent:tools"] });
  const names = () => db.prepare("SELECT tool_name, plugin_id FROM plugin_tool_specs ORDER BY tool_name").raw().all();
  // Claims a foreign name and owner, both of which must lose to the path.
  const description = { name: "other", description: "Sorts", effect: "pure", pluginId: "other" };
  const tool = { name: "tidier:sort", originalName: "sort", pluginId: "tidier", effect: "pure", riskLevel: "L0" };
  // The bare name and the one with the prefix (`%3A` is a colon) mean the same tool, so the second
  // request replaces the first and leaves one row.
  for (const name of ["sort", "tidier%3Asort"]) {
    const answer = await askAsPlugin(`PUT /api/plugin-tools/tidier/${name}`, description);
    expect(answer.body).toMatchObject({ ok: true, tool });
  }
  await ask("PUT /api/plugin-tools/other/sort", description);
  expect(names()).toEqual([
    ["other:sort", "other"],
    ["tidier:sort", "tidier"],
  ]);

  expect(await askAsPlugin("DELETE /api/plugin-tools/other")).toMatchObject({ status: 403 });
  expect(await askAsPlugin("PUT /api/plugin-tools/other/sort", description)).toMatchObject({ status: 403 });
  expect(await askAsPlugin("DELETE /api/plugin-tools/other/sort")).toMatchObject({ status: 403 });
  expect(await askAsPlugin("PUT /api/plugin-tools/tidier/other%3Asort", description)).toMatchObject({ status: 400 });
  // A foreign prefix fails in both directions, but storing answers 400 and removing 500.
  expect(await askAsPlugin("DELETE /api/plugin-tools/tidier/other%3Asort")).toMatchObject({ status: 500 });
  // A physical effect can't be declared with risk level L0.
  const harmless = { description: "Prints", effect: "physical", riskLevel: "L0" };
  expect(await askAsPlugin("PUT /api/plugin-tools/tidier/print", harmless)).toMatchObject({
    status: 400,
    body: { error: expect.stringContaining("Invalid ToolSpec: ") },
  });

  // Removing a tool that doesn't exist still succeeds.
  expect((await askAsPlugin("DELETE /api/plugin-tools/tidier/none")).body).toEqual({ ok: true });
  // Removing all tools of a plug-in also clears its `__tools__` entry from the storage table,
  // while the other plug-in's tool stays.
  db.exec("INSERT INTO plugin_storage (pluginId, key, value) VALUES ('tidier', '__tools__', '[]')");
  expect((await askAsPlugin("DELETE /api/plugin-tools/tidier")).body).toEqual({ ok: true, pluginId: "tidier" });
  expect(names()).toEqual([["other:sort", "other"]]);
  expect(db.prepare("SELECT count(*) FROM plugin_storage").pluck().get()).toBe(0);
});
