/*
 * Runs the plug-in system from end to end against a faked server: `publish` stores the answer to a
 * plug-in's session request and mocks the module at the address that the loader will build from
 * it. The tests then load and remove plug-ins through a manager and look at the page's shared
 * registries, the requests in `asked` and the entry's state. Each test gets a new manager, but
 * `sessions` and the registries on `window` outlive it, so what a test leaves on the page is still
 * there in the next.
 */
import { beforeEach, expect, test, vi } from "vitest";
import "../shell/i18n.ts";
import type { PlivoraAPI } from "./host-api/plivora-api.ts";
import { createPageRegistries } from "./page-registries.ts";

// The loader reads the clock once, when its module is first evaluated, so the clock must stand at
// 0 before the import below. A static import would be hoisted above this line, and the mocked
// addresses ending in `?_t=0` would not match. Only `Date` is faked: the tests still wait with
// real timeouts.
vi.useFakeTimers({ now: 0, toFake: ["Date"] }); // it stands in the address of every plug-in's code
const { PluginManager, PlivoraPlugin } = await import("./plugin-system.ts");
createPageRegistries();

/**
 * 64 hexadecimal digits, the only form of digest that the loader accepts.
 */
const DIGEST = "a".repeat(64);
/** What the server answers to the request for each plug-in's session. */
const sessions = new Map<string, { status: number; body: object }>();
/**
 * Method and path of the requests in the order they were made, emptied before each test.
 */
const asked: string[] = [];
// Only session requests of published plug-ins get a prepared answer. Others, such as the PUT and
// DELETE for tools, succeed with an empty object.
vi.stubGlobal("fetch", async (path: string, { method }: RequestInit) => {
  asked.push(`${method} ${path}`);
  const { status, body } = sessions.get(/^\/api\/plugins\/(.*)\/session$/.exec(path)?.[1] ?? "") ?? {
    status: 200,
    body: {},
  };
  return Response.json(body, { status });
});

let manager: InstanceType<typeof PluginManager>;
beforeEach(() => {
  manager = new PluginManager();
  asked.length = 0;
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
});

/** Installs a plug-in on the server, and answers how the server lists it. */
function publish(id: string, code: object, { runtime, ...more }: { runtime?: object; [member: string]: unknown } = {}) {
  // Has no `manifestVersion`: the manager and the loader each put in 3 before they parse it.
  const manifest = { id, name: id, version: "1.0.0", entryPoint: "main.js", ...more };
  const codeBaseUrl = `/renderer-plugins/${id}/${DIGEST}`;
  // `runtime` is spread last, so a test can falsify single members of what the server vouches for
  // while the listing that is returned stays correct.
  sessions.set(id, { status: 201, body: { runtime: { manifest, digest: DIGEST, codeBaseUrl, ...runtime } } });
  // The loader reads all three exports, and Vitest throws when a mocked module is asked for an
  // export that it doesn't define. Hence the explicit `undefined` for those that `code` leaves
  // out.
  vi.doMock(`${location.origin}${codeBaseUrl}/main.js?_t=0`, () => ({
    default: undefined,
    activate: undefined,
    deactivate: undefined,
    ...code,
  }));
  return manifest;
}

/**
 * Answers two times `undefined` for a plug-in that isn't registered.
 */
const stateOf = (id: string) => {
  const { state, errors } = manager.getPlugin(id) ?? {};
  return [state, errors];
};

test("a plug-in is a class or functions, and stops with what its start has answered", async () => {
  const steps: unknown[] = [];
  class Tidier extends PlivoraPlugin {
    override async activate(api: PlivoraAPI) {
      // `[id, true]` shows that the loader has called `_init` before `activate`.
      steps.push([this.id, this.api === api]);
      return () => steps.push("cleaned up");
    }
    override async deactivate() {
      steps.push("stopped");
      // The loader catches this and logs it, so the function that `activate` has answered must
      // still run.
      throw new Error("It can't.");
    }
  }
  // With both a class and `activate` exported, the class wins, so "never" must not turn up in the
  // steps.
  await manager.loadPlugin(publish("tidier", { default: Tidier, activate: () => steps.push("never") }));
  await manager.loadPlugin(publish("sorter", { activate: () => steps.push("sorts") }));
  await manager.removePlugin("tidier");
  expect(steps).toEqual([["tidier", true], "sorts", "stopped", "cleaned up"]);
  // An object without a `prototype` doesn't count as a class, and there is no `activate` to fall
  // back on.
  await expect(manager.loadPlugin(publish("empty", { default: {} }))).rejects.toThrow(
    "Plugin entry must export a class or activate() function",
  );
});

test("a plug-in goes with everything that it has added, and nothing else", async () => {
  const permissions = ["ui:toolbar", "ui:contextmenu", "ui:commands", "fileTypes:register", "agent:tools"];
  const activate = async ({ ui, fileTypes, agent, pluginId }: PlivoraAPI) => {
    ui.addToolbarButton({ label: pluginId, onClick: () => {} });
    ui.addContextMenuItem({ label: pluginId, handler: () => {} });
    ui.addDetailAction({ label: pluginId, onClick: () => {} });
    ui.addCommand({ id: "go", label: pluginId, handler: () => {} });
    // Registered as `.ONE` and `.TWO`, but the key expected below is `.two`: extensions are kept
    // in lower case.
    fileTypes.register({ extension: `.${pluginId.toUpperCase()}` });
    await agent.registerTool({ name: "sort", description: "Sorts", handler: () => {} });
  };
  const tools = [{ name: "sort", description: "Sorts" }];
  for (const id of ["one", "two"]) await manager.loadPlugin(publish(id, { activate }, { permissions, tools }));
  // One request comes from the plug-in's own `registerTool`, the other from the loader, which
  // publishes the manifest's tools once `activate` is done.
  expect(asked.filter((request) => request === "PUT /api/plugin-tools/one/sort")).toHaveLength(2);

  await manager.removePlugin("one");
  const { toolbarButtons, contextMenuItems, detailActions } = window.__qvUIRegistry!;
  expect([toolbarButtons, contextMenuItems, detailActions].map((entries) => entries.map(({ label }) => label))).toEqual(
    [["two"], ["two"], ["two"]],
  );
  const registries = [window.__qvCommandRegistry!, window.__qvFileTypeRegistry!, window.__qvToolHandlers!];
  // Tools are found for removal by the prefix `one:` of their names, commands and file types by
  // the `pluginId` in their entries.
  expect(registries.map((entries) => [...entries.keys()])).toEqual([["two.go"], [".two"], ["two:sort"]]);
  expect(window.__qvPluginRegistry).not.toHaveProperty("one");
  expect(asked.at(-1)).toBe("DELETE /api/plugin-tools/one");
});

test("a plug-in that is switched off while it starts does nothing any more, and the next start knows nothing of it", async () => {
  const steps: string[] = [];
  const goesOn: (() => void)[] = [];
  const activate = async ({ events, ui }: PlivoraAPI) => {
    // The first start finds `goesOn` empty and is "start 1"; the second finds one entry and is
    // "start 2".
    const name = `start ${goesOn.length + 1}`;
    events.subscribe("*", () => {});
    await new Promise<void>((resolve) => goesOn.push(resolve));
    // For the first start this runs after its api has been cleaned up, and must have no effect.
    events.subscribe("*", () => {});
    ui.addToolbarButton({ label: name, onClick: () => {} });
    return () => steps.push(`${name} cleaned up`);
  };
  const manifest = publish("slow", { activate }, { permissions: ["events:subscribe", "ui:toolbar"] });
  const timers = vi.spyOn(globalThis, "setInterval");
  const first = manager.loadPlugin(manifest);
  // Attached before the rejection can happen, as it would otherwise count as unhandled while the
  // test waits for other things.
  const refused = expect(first).rejects.toMatchObject({ code: "PLUGIN_RUNTIME_ADMISSION_DENIED" });
  await vi.waitFor(() => expect(goesOn).toHaveLength(1));
  await manager.removePlugin("slow");
  const second = manager.loadPlugin(manifest);
  await vi.waitFor(() => expect(goesOn).toHaveLength(2));
  for (const goOn of goesOn) goOn();
  await refused;
  await second;
  // The first start was stopped before it had answered its clean-up function, so the loader has to
  // call it when the start comes back late. The second is still running.
  expect(steps).toEqual(["start 1 cleaned up"]);
  // One from the first start before it was stopped and two from the second. The late subscription
  // of the first adds none.
  expect(timers).toHaveBeenCalledTimes(3);
  // Looks for single labels because the list can still hold buttons from earlier tests.
  expect(window.__qvUIRegistry!.toolbarButtons.map(({ label }) => label)).toContain("start 2");
  expect(window.__qvUIRegistry!.toolbarButtons.map(({ label }) => label)).not.toContain("start 1");
  expect(stateOf("slow")).toEqual(["active", 0]);
  // Ends the second start's subscriptions, whose timers would otherwise run on during later tests.
  await manager.removePlugin("slow");
});

test("a plug-in that takes its time to stop has stopped before it is started anew", async () => {
  const steps: string[] = [];
  let goOn = () => {};
  const stopped = new Promise<void>((resolve) => (goOn = resolve));
  const manifest = publish("lazy", {
    activate: () => void steps.push("starts"),
    deactivate: () => stopped.then(() => steps.push("has stopped")),
  });
  await manager.loadPlugin(manifest);
  const removal = manager.removePlugin("lazy");
  // The plug-in is still registered, so this asks for its removal a second time. `unload` then
  // waits for the same `end` promise instead of stopping the run twice.
  const restart = manager.loadPlugin(manifest);
  await new Promise((resolve) => setTimeout(resolve)); // what doesn't wait would start now
  goOn();
  await Promise.all([removal, restart]);
  expect(steps).toEqual(["starts", "has stopped", "starts"]);
  expect(stateOf("lazy")).toEqual(["active", 0]);
});

test("a plug-in can keep what it likes in its own members", async () => {
  class Tidier extends PlivoraPlugin {
    override async activate() {
      // Overwrites the `api` member that the loader has set. Stopping still works because the
      // loader keeps its own reference in the run.
      Object.assign(this, { api: "https://tidier.example" });
    }
  }
  await manager.loadPlugin(publish("tidier", { default: Tidier }));
  await manager.removePlugin("tidier");
  expect(asked.at(-1)).toBe("DELETE /api/plugin-tools/tidier");
  expect(manager.getPlugin("tidier")).toBeUndefined();
});

/**
 * Each row replaces members of a correct answer: an id that isn't the one asked for, an address
 * whose digest differs from the stated one, and an entry path that leaves the package.
 */
const untrusted: [what: string, runtime: object][] = [
  ["of another plug-in", { manifest: { id: "other", entryPoint: "main.js" } }],
  ["at another address", { codeBaseUrl: `/renderer-plugins/tidier/${"b".repeat(64)}` }],
  ["outside of its package", { manifest: { id: "tidier", entryPoint: "../main.js" } }],
];
test.each(untrusted)("code %s is never loaded, and that is no failure of the plug-in", async (_what, runtime) => {
  const activate = vi.fn();
  const refusal = { code: "PLUGIN_RUNTIME_ADMISSION_DENIED" };
  await expect(manager.loadPlugin(publish("tidier", { activate }, { runtime }))).rejects.toMatchObject(refusal);
  // The second way to be refused: the server denies the session itself.
  sessions.set("tidier", { status: 403, body: { error: "PLUGIN_RUNTIME_SESSION_DENIED" } });
  // Calls the loader directly, since `loadPlugin` would first remove the entry and register a new
  // one.
  await expect(manager.loader.load(manager.getPlugin("tidier")!.manifest)).rejects.toMatchObject(refusal);
  expect([activate.mock.calls, stateOf("tidier")]).toEqual([[], ["pending", 0]]);
});

test("a plug-in that fails three times stays off, and leaves nothing that goes on by itself", async () => {
  const activate = ({ events }: PlivoraAPI) => {
    events.subscribe("*", () => {});
    throw new Error("It can't start.");
  };
  const manifest = publish("broken", { activate }, { permissions: ["events:subscribe"] });
  const stopTimer = vi.spyOn(globalThis, "clearInterval");
  await expect(manager.loadPlugin(manifest)).rejects.toThrow("It can't start.");
  // One failure is counted, and the one timer of the subscription has been cleared, although
  // `activate` threw before it could answer a clean-up function.
  expect([stateOf("broken"), stopTimer.mock.calls.length]).toEqual([["error", 1], 1]);
  const again = () => manager.loader.load(manager.getPlugin("broken")!.manifest);
  await expect(again()).rejects.toThrow("It can't start.");
  await expect(again()).rejects.toThrow("It can't start.");
  // The third failure has switched it off, so `load` throws before it asks the server for a
  // session.
  await expect(again()).rejects.toThrow("Plugin disabled: broken");
});

test("a plug-in waits for those that it needs, in the version that it needs", async () => {
  const top = publish("top", { activate: () => {} }, { dependencies: { base: ">=1.2.0" } });
  await expect(manager.loadPlugin(top)).rejects.toThrow("Missing dependencies: base");
  await manager.loadPlugin(publish("base", { activate: () => {} }));
  // Version 1.0.0 is there but below 1.2.0, so the message names the wanted version, too. A
  // dependency that isn't there at all is named by its id alone.
  await expect(manager.loadPlugin(top)).rejects.toThrow("Missing dependencies: base@>=1.2.0");
  await manager.loadPlugin(publish("base", { activate: () => {} }, { version: "2.0.0" }));
  await manager.loadPlugin(top);
  expect(stateOf("top")).toEqual(["active", 0]);
});
