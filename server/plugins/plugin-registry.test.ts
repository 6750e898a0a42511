import { expect, test } from "vitest";
import { openTestLibrary } from "../../testing/library.ts";
import { ensureRegistered } from "./plugin-registry.ts";

const connector = { id: "makerworld", dirName: "makerworld", source: "builtin" } as const;
const newcomers = [
  { what: "the connector that comes along", plugin: connector, isOn: true },
  {
    what: "a connector that its maker wants off",
    plugin: connector,
    manifest: { enabledByDefault: false },
    isOn: false,
  },
  { what: "another built-in plug-in", plugin: { ...connector, id: "tidier", dirName: "tidier" }, isOn: false },
  { what: "the user's own connector", plugin: { ...connector, source: "user" as const }, isOn: false },
];
for (const { what, plugin, manifest = {}, isOn } of newcomers) {
  test(`where no plug-in can run, ${what} is ${isOn ? "on" : "off"} from its first day`, () => {
    const plugins = { isReleaseAllowed: () => false };
    const found = { ...plugin, manifest, dir: "", manifestPath: "" };
    expect(ensureRegistered({ db: openTestLibrary(), plugins }, found)).toMatchObject({ enabled: Number(isOn) });
  });
}
