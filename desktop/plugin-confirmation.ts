import { hasControlCharacter } from "../common/control-characters.ts";
import { type Check, exactRecord, oneOf, RefusedValue, text } from "../common/exact-record.ts";
import { isPluginModulePath, isValidPluginId } from "../common/plugin-platform.ts";
import { HEX } from "../server/files/exact-folder.ts";
import type { PluginRuntimeRecord } from "../server/plugins/plugin-runtime-trust.ts";
import type { DesktopContext } from "./desktop-context.ts";
import { desktopPathSyntax } from "./desktop-targets.ts";

/** What the user has to see of a plug-in, in this order. */
const readIdentity = exactRecord<Record<keyof PluginRuntimeRecord, string>>({
  id: line(isValidPluginId),
  source: oneOf("builtin", "user"),
  directory: line((path) => path.length <= 4096 && desktopPathSyntax(path)),
  version: line((version) => version.length <= 128),
  entry: line(isPluginModulePath),
  runtime: oneOf("worker", "legacy"),
  digest: text({ pattern: HEX }),
});

/** Answers how to ask the user whether the code of a plug-in may run. Only "Allow" counts as a yes. */
export function createPluginConfirmation({
  platform,
  mainWindow,
  isTrustedAppRenderer,
  mt,
}: Pick<DesktopContext, "platform" | "mainWindow" | "isTrustedAppRenderer" | "mt">) {
  return async function confirmPluginRuntime(plugin: unknown): Promise<boolean> {
    try {
      const identity = readIdentity(plugin);
      return showsApplication() && (await isAllowed(Object.values(identity)));
    } catch {
      return false; // what can't be shown or asked is not allowed
    }
  };

  async function isAllowed(identity: readonly string[]): Promise<boolean> {
    const pressed = await platform.dialogs.message(mainWindow(), {
      type: "warning",
      title: mt("pluginTrustTitle"),
      message: mt("pluginTrustMessage"),
      detail: [mt("pluginTrustIdentity"), ...identity].join("\n"),
      buttons: [mt("targetAllow"), mt("targetCancel")],
      defaultId: 1,
      cancelId: 1,
    });
    return pressed === 0 && showsApplication(); // the page may have been left while the box was open
  }

  function showsApplication(): boolean {
    const window = mainWindow();
    return window !== null && isTrustedAppRenderer({ page: window.page, frame: window.page.mainFrame });
  }
}

/** A text that can't pass for more than its own line. */
function line(isGood: (text: string) => boolean): Check<string> {
  return (value) => {
    if (typeof value !== "string" || !value || hasControlCharacter(value) || !isGood(value)) throw new RefusedValue();
    return value;
  };
}
