import type { AppContext } from "../shell/app-context.ts";
import { errorMessage } from "../shell/display-values.ts";
import { translate } from "../shell/i18n.ts";
import { showToast } from "../shell/toast.ts";

/** Opens an asset in the detail panel, whether it is loaded or not, and says so when that fails. */
export async function openAsset(id: string, { openDetailById }: Pick<AppContext, "openDetailById">): Promise<void> {
  try {
    await openDetailById(id);
  } catch (error) {
    showToast(translate("modelActions.openFailedPrefix") + errorMessage(error), "error");
  }
}
