import { expect, test } from "vitest";
import { openTestDesktop } from "../testing/desktop.ts";
import { createPluginConfirmation } from "./plugin-confirmation.ts";
import { APP_ORIGIN } from "./web-boundary.ts";

const PLUGIN = {
  id: "tidier",
  source: "user",
  directory: "/data/renderer-plugins/tidier",
  version: "1.0.0",
  entry: "lib/main.js",
  runtime: "legacy",
  digest: "a".repeat(64),
};

async function openQuestion() {
  const { context, ...desk } = await openTestDesktop();
  return { ...desk, confirm: createPluginConfirmation(context) };
}

test("the user sees exactly which code wants to run, and only Allow lets it", async () => {
  const { confirm, record, answers } = await openQuestion();
  expect(await confirm(Object.freeze(PLUGIN))).toBe(false);
  expect(record.messages).toMatchObject([{ type: "warning", buttons: ["Allow", "Cancel"], defaultId: 1, cancelId: 1 }]);
  expect(record.messages[0]!.detail!.split("\n").slice(1)).toEqual(Object.values(PLUGIN));
  answers.message = () => 0;
  expect(await confirm(PLUGIN)).toBe(true);
  answers.message = () => Promise.reject(new Error("no window"));
  expect(await confirm(PLUGIN)).toBe(false);
});

test("a yes counts only while the window shows the application", async () => {
  const { confirm, record, answers, show } = await openQuestion();
  answers.message = () => {
    show("https://elsewhere.example");
    return 0;
  };
  expect(await confirm(PLUGIN)).toBe(false);
  expect(await confirm(PLUGIN)).toBe(false);
  expect(record.messages).toHaveLength(1);
  show(APP_ORIGIN);
  answers.message = () => 0;
  expect(await confirm(PLUGIN)).toBe(true);
});

const misleading: [what: string, plugin: unknown][] = [
  ["nothing", null],
  ["a further member", { ...PLUGIN, note: "safe" }],
  ["a missing member", { ...PLUGIN, digest: undefined }],
  ["a member that changes when it is read", Object.defineProperty({ ...PLUGIN }, "id", { get: () => "tidier" })],
  ["a line of its own", { ...PLUGIN, version: "1.0.0\nSHA-256 checked" }],
  ["a path that climbs", { ...PLUGIN, entry: "../main.js" }],
  ["something else than a script", { ...PLUGIN, entry: "main.html" }],
  ["a device", { ...PLUGIN, directory: "\\\\.\\tidier" }],
  ["another way to write a digest", { ...PLUGIN, digest: "A".repeat(64) }],
];
test.each(misleading)("a record with %s is refused without a question", async (_what, plugin) => {
  const { confirm, record, answers } = await openQuestion();
  answers.message = () => 0;
  expect(await confirm(plugin)).toBe(false);
  expect(record.messages).toEqual([]);
});
