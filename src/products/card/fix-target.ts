import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";

const HIGHLIGHT_MS = 2200;

/** Leads the user to the place where something can be mended; if it is gone, to what stands in for it. */
export function showFixTarget(target: HTMLElement | null, standIn: HTMLElement): void {
  if (!target) showToast(translate("productPreview.readiness.targetMissing"), "warning");
  const shown = target ?? standIn;
  if (shown.tabIndex < 0) shown.tabIndex = -1; // what can't have the focus by itself gets it all the same
  shown.scrollIntoView({ block: "center" });
  shown.focus({ preventScroll: true });
  shown.classList.add("fix-target");
  setTimeout(() => shown.classList.remove("fix-target"), HIGHLIGHT_MS);
}
