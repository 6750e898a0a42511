import { beforeEach, expect, test, vi } from "vitest";
import page from "../../../index.html?raw";
import { installDesktopBridge } from "../../shell/desktop-bridge-stand-in.ts";
import { initSettingsWindow } from "../settings-window.ts";
import { compareCatalogVersions } from "./offered-plugins.ts";
import type { ListedPlugin } from "./plugin-card.ts";
import { initPluginManager, openPluginsModal } from "./plugin-manager.ts";

const tidier: ListedPlugin = {
  id: "tidier",
  name: "<b>Tidier</b>",
  version: "1.2.9",
  description: "",
  author: "Ann",
  source: "user",
  enabled: true,
  releaseUnavailable: false,
  state: "pending",
  lastError: null,
  crashCount: 0,
  experimental: false,
  permissions: ["models:read", "network:fetch", "storage:read", "ui:toolbar", "productpack:extend"],
  activationEvents: "onStartup",
  dependencies: {},
  entryPoint: "main.js",
  license: null,
  homepage: null,
  repository: null,
  categories: [],
  catalog: { featured: false, verified: false },
};
const offer = {
  id: "tidier",
  name: "Tidier",
  description: "",
  author: "",
  permissions: [],
  catalog: { verified: true },
};

document.body.innerHTML = /<body[^>]*>([\s\S]*)<\/body>/.exec(page)![1]!;
initSettingsWindow();
initPluginManager();
const extension = { id: "abcdefghij", name: "<i>Ad</i>", version: "", description: "", path: "" };
installDesktopBridge({
  showPluginDialog: async () => "/home/ann/tidier.zip",
  listExtensions: async () => [extension],
  uninstallExtension: async () => ({ ok: false, error: "It is in use." }),
});

/** What was asked of the server, and of what runs the plug-ins. */
let calls: string[];
/** What the server answers to a request; an error is a refusal. */
let answers: Record<string, unknown>;
let load: () => Promise<unknown>;

beforeEach(async () => {
  answers = {
    "/api/plugins/catalog?": { plugins: [tidier] },
    "/api/plugins": { plugins: [tidier] },
    "/api/plugins/remote-catalog": {
      plugins: [{ ...offer, channels: { stable: { version: "1.2.10", bytes: 2048 } } }],
    },
    "/api/plugins/install": { pluginId: "tidier", name: "Tidier", version: "2.0.0", permissions: tidier.permissions },
  };
  load = async () => {};
  vi.stubGlobal("fetch", async (path: string, { method = "GET", body = "" }: RequestInit = {}) => {
    calls.push(`${method} ${path} ${body}`.trim());
    const answer = answers[path];
    if (answer instanceof Error) return Response.json({ error: answer.message }, { status: 400 });
    return Response.json(answer ?? {});
  });
  const removePlugin = async (id: string) => void calls.push(`remove ${id}`);
  const loadPlugin = async () => {
    calls.push("load");
    await load();
  };
  Object.assign(window, { pluginManager: { removePlugin, loadPlugin }, __qvPluginRegistry: {} });
  calls = [];
  await openPluginsModal();
  await vi.waitFor(() => expect(card()).toContain("Tidier"));
  calls = [];
});

const textOf = (id: string) => document.getElementById(id)!.textContent;
const card = () => textOf("rp-list");
const press = async (selector: string) => {
  const button = await vi.waitUntil(() => document.querySelector<HTMLButtonElement>(selector));
  await vi.waitFor(() => expect(button.disabled).toBe(false));
  button.click();
};
const answer = (choice: "confirm" | "cancel") => press(`#dlg-overlay:not([hidden]) .btn-${choice}`);
const changes = () => calls.filter((call) => !call.startsWith("GET"));
const nowActive = (id: string) =>
  `POST /api/plugins/${id}/runtime-state {"state":"active","lastError":null,"crashCount":0}`;
const refusal = () => Promise.reject(Object.assign(new Error("no"), { code: "PLUGIN_RUNTIME_ADMISSION_DENIED" }));

test("sensitive permissions are agreed to before anything changes", async () => {
  await press("#rp-install-btn");
  await vi.waitFor(() => expect(textOf("dlg-message")).toContain("\n      models:read\n    ⚠ network:fetch\n"));
  await answer("cancel");
  await vi.waitFor(() => expect(textOf("rp-install-msg")).toContain("Nothing has been installed"));
  const source = '"sourcePath":"/home/ann/tidier.zip"';
  expect(changes()).toEqual([`POST /api/plugins/install {${source},"inspectOnly":true}`]);

  calls = [];
  await press("#rp-install-btn");
  await answer("confirm");
  await vi.waitFor(() => expect(textOf("rp-install-msg")).toBe("Installed Tidier v2.0.0"));
  expect(changes().slice(1)).toEqual([
    `POST /api/plugins/install {${source}}`,
    "remove tidier",
    "load",
    nowActive("tidier"),
  ]);
});

test("what may not run is installed all the same, and its card says why", async () => {
  load = refusal;
  answers["/api/plugins/catalog?"] = { plugins: [{ ...tidier, enabled: false, releaseUnavailable: true }] };
  await press("#rp-install-btn");
  await answer("confirm");
  await vi.waitFor(() => expect(card()).toContain("Not available in this release"));
  expect(textOf("rp-install-msg")).toBe("Installed Tidier v2.0.0");
  expect(document.querySelector('#rp-list [data-action="toggle"]')).toHaveProperty("disabled", true);
});

test("a plug-in that fails once more is switched off, and the next try counts on", async () => {
  const off = { ...tidier, enabled: false, crashCount: 1 };
  answers["/api/plugins/catalog?"] = { plugins: [off] };
  await press("#rp-refresh-btn");
  await vi.waitFor(() => expect(card()).toContain("Enable"));
  load = () => Promise.reject(new Error("broken"));
  answers["/api/plugins/catalog?"] = { plugins: [{ ...tidier, state: "error", crashCount: 2 }] };
  await press('[data-action="toggle"]');
  await vi.waitFor(() => expect(card()).toContain("Error"));
  expect(textOf("app-toast")).toBe("broken");

  answers["/api/plugins/tidier/runtime-state"] = { isolated: true };
  calls = [];
  await press('[data-action="reload"]');
  await vi.waitFor(() => expect(changes()).toHaveLength(4));
  const report = '{"state":"error","lastError":"broken","crashCount":3}';
  expect(changes().slice(2)).toEqual([`POST /api/plugins/tidier/runtime-state ${report}`, "remove tidier"]);
});

test("the server hears that a plug-in runs that was switched on", async () => {
  answers["/api/plugins/catalog?"] = { plugins: [{ ...tidier, enabled: false, state: "disabled" }] };
  await press("#rp-refresh-btn");
  await vi.waitFor(() => expect(card()).toContain("Enable"));
  await press('#rp-list [data-action="toggle"]');
  await vi.waitFor(() => expect(changes().at(-1)).toBe(nowActive("tidier")));
});

test("what is at work can't be pressed again, and a plug-in's own fault is told and stored in its words", async () => {
  answers["/api/plugins/catalog?"] = { plugins: [{ ...tidier, enabled: false }] };
  await press("#rp-refresh-btn");
  await vi.waitFor(() => expect(card()).toContain("Enable"));
  let fail = (_fault: Error) => {};
  load = () => new Promise((_resolve, reject) => (fail = reject));
  const toggle = document.querySelector<HTMLButtonElement>('#rp-list [data-action="toggle"]')!;
  await press('#rp-list [data-action="toggle"]');
  await vi.waitFor(() => expect(calls).toContain("load"));
  document.dispatchEvent(new Event("qv:ui-updated"));
  expect([toggle.disabled, toggle.textContent]).toEqual([true, "Enabling…"]);
  fail(new TypeError("lamp is not a function"));
  await vi.waitFor(() => expect(textOf("app-toast")).toBe("lamp is not a function"));
  await vi.waitFor(() => expect([toggle.disabled, toggle.textContent]).toEqual([false, "Enable"]));
  expect(changes().at(-1)).toContain('"lastError":"lamp is not a function"');
});

test("an update of the official catalogue brings what it needs, and each is started in turn", async () => {
  answers["/api/plugins/remote-dependency-plan"] = {
    nodes: [
      { id: "base", name: "Base", version: "2.0.0", action: "install", permissions: ["storage:write"] },
      { id: "tidier", name: "Tidier", version: "1.2.10", action: "install" },
    ],
  };
  const installed = { pluginId: "tidier", name: "Tidier", version: "1.2.10", installedPlugins: ["base", "tidier"] };
  answers["/api/plugins/install-remote"] = installed;
  await vi.waitFor(() => expect(textOf("rp-remote-list")).toContain("2 KB · Current v1.2.9"));
  await press(".rp-remote-install-btn");
  const plan =
    "Installation plan\n\nInstall: Base v2.0.0\n    ⚠ storage:write\n\nInstall: Tidier v1.2.10\n    No permissions declared\n\n";
  await vi.waitFor(() => expect(textOf("dlg-message")).toContain(plan));
  await answer("confirm");
  await vi.waitFor(() => expect(textOf("app-toast")).toBe("Installed Tidier v1.2.10"));
  expect(changes().slice(2)).toEqual(["base", "tidier"].flatMap((id) => [`remove ${id}`, "load", nowActive(id)]));
});

const versions = [
  { one: "1.2.10", other: "1.2.9", order: 1 },
  { one: "1.2.10", other: "1.3.0", order: -1 },
  { one: "1.2.3", other: "1.2.3-beta", order: 0 },
];
for (const { one, other, order } of versions) {
  test(`${one} beside ${other} counts as ${order}`, () => expect(compareCatalogVersions(one, other)).toBe(order));
}

test("typing asks once, and only for the plug-ins that are there", async () => {
  answers["/api/plugins/catalog?q=lamp"] = { plugins: [] };
  const field = document.getElementById("rp-plugin-filter") as HTMLInputElement;
  for (const text of ["l", "la", "lamp"]) {
    field.value = text;
    field.dispatchEvent(new Event("input"));
  }
  await vi.waitFor(() => expect(textOf("rp-empty")).toBe("No matching plugins"));
  expect(calls).toEqual(["GET /api/plugins/catalog?q=lamp"]);
  field.value = "";
});

test("the other tabs tell what plug-ins may do, and what they have stored", async () => {
  await press("#pm-tab-perms");
  await vi.waitFor(() => expect(textOf("plugin-perms-content")).toContain("<b>Tidier</b>5 / 23 permissions"));
  const marked = [...document.querySelectorAll("#plugin-perms-content .perm-pill--sensitive")];
  expect(marked.map(({ textContent }) => textContent)).toEqual(["network:fetch", "productpack:extend"]);

  const MB = 1024 * 1024;
  const quotas = [
    { pluginId: "gone", items: 2, bytes: 80 * MB },
    { pluginId: "tidier", items: 1, bytes: 512 },
  ];
  answers["/api/plugin-storage-quota"] = { quotas, maxBytes: 100 * MB };
  await press("#pm-tab-quota");
  await vi.waitFor(() => expect(textOf("plugin-quota-content")).toContain("gone80.0 MB / 100.0 MB · 2 items"));
  expect(textOf("plugin-quota-content")).toContain("512 B / 100.0 MB · 1 item");
  expect(document.querySelectorAll("#plugin-quota-content .bar.warn")).toHaveLength(1);
});

test("a browser extension that can't be removed stays, and the reason is told", async () => {
  await press("#pm-tab-ext");
  await vi.waitFor(() => expect(textOf("pm-list")).toContain("<i>Ad</i>v? · ID: abcdefgh…"));
  await press(".pm-uninstall-btn");
  await answer("confirm");
  await vi.waitFor(() => expect(textOf("app-toast")).toBe("Uninstall failed: It is in use."));
});
