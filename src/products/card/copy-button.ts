/*
 * Makes an icon button that copies a fixed text and reports the outcome in a toast.
 */
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { showToast } from "../../shell/toast.ts";

/** Puts a text on the clipboard; the label says which one. */
export function createCopyButton(text: string, label = text): HTMLButtonElement {
  const title = translate("productPreview.copyTitle");
  const button = el(
    "button",
    { type: "button", className: "icon-btn", title, "aria-label": `${title}: ${label}` },
    icon("copy", 14),
  );
  button.addEventListener("click", () => void copyText(text));
  return button;
}

async function copyText(text: string): Promise<void> {
  try {
    // Rejects when the browser denies access; where the page has no clipboard at all, the access
    // itself throws. Both end in the error toast.
    await navigator.clipboard.writeText(text);
    showToast(translate("productPreview.copiedToast"), "success");
  } catch {
    showToast(translate("productPreview.copyFailedToast"), "error");
  }
}
