import { expect, test } from "vitest";
import { openTestLibrary } from "../../testing/library.ts";
import { isPluginEnabled } from "./plugin-directory.ts";

test("a plug-in works only when both the release and the user let it", () => {
  const db = openTestLibrary();
  db.exec("INSERT INTO plugin_registry (pluginId, enabled) VALUES ('off', 0), ('on', 1), ('unreleased', 1)");
  const plugins = { isReleaseAllowed: (id: string) => id !== "unreleased" };
  const enabled = ["off", "on", "unreleased", "new"].filter((id) => isPluginEnabled({ db, plugins }, id));
  expect(enabled).toEqual(["on", "new"]);
});
