import { translate } from "../shell/i18n.ts";
import { showToast } from "../shell/toast.ts";

/** Other sites open in the web workspace, which only the desktop app can have. */
export function openBookmark(_id: string): void {
  showToast(translate("browserTabs.desktopRequired"));
}
