import type { DesktopPlatform } from "../toolkit/platform.ts";
import type { BrowserWorkspace } from "./browser-workspace.ts";

/**
 * The platform for everybody else: its dialogs, pickers and menus find no web page in their way, however they are called.
 */
export function hideTabsUnderDialogs(
  platform: DesktopPlatform,
  workspace: () => BrowserWorkspace | null,
): DesktopPlatform {
  const { dialogs, popupMenu } = platform;
  return {
    ...platform,
    dialogs: {
      message: (...box) => workspaceNativeDialog(() => dialogs.message(...box)),
      error: (...text) => workspaceNativeDialog(() => dialogs.error(...text)),
      open: (...picker) => workspaceNativeDialog(() => dialogs.open(...picker)),
    },
    popupMenu: (...menu) => workspaceNativeDialog(() => popupMenu(...menu)),
  };

  async function workspaceNativeDialog<Answer>(show: () => Promise<Answer>): Promise<Answer> {
    workspace()?.nativeDialog(true);
    try {
      return await show();
    } finally {
      workspace()?.nativeDialog(false);
    }
  }
}
