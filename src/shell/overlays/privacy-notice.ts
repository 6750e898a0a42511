/*
 * Builds a modal notice and keeps it up until the reader accepts it. A stored mark decides first
 * whether anything is built at all. The button, Enter and Escape all end in the same accept step,
 * which stores the mark, releases the focus and takes the layer out of the document.
 */
import { el } from "../element.ts";
import { translate } from "../i18n.ts";
import { readStored, writeStored } from "../page-storage.ts";
import { releaseFocus, trapFocus } from "./a11y.ts";

const ACCEPTANCE_KEY = "plivora.privacy-notice.v1";

/** Tells a newcomer once what stays on this computer and what doesn't. */
export function initPrivacyNotice(): void {
  // Where the browser refuses its storage this reads null, so the notice comes back at each start.
  if (readStored(ACCEPTANCE_KEY) === "accepted") return;
  const acceptButton = el(
    "button",
    { id: "privacy-notice-accept", type: "button", className: "btn btn-primary" },
    translate("privacy.continue"),
  );
  const layer = el(
    "div",
    { id: "privacy-notice", className: "overlay" },
    el(
      "div",
      {
        className: "dialog",
        role: "dialog",
        "aria-modal": true,
        "aria-labelledby": "privacy-notice-title",
        tabIndex: -1,
      },
      el("h2", { id: "privacy-notice-title" }, translate("privacy.title")),
      el("p", {}, translate("privacy.localFirst")),
      el(
        "ul",
        {},
        el("li", {}, translate("privacy.remoteAi")),
        el("li", {}, translate("privacy.credentialStorage")),
        el("li", {}, translate("privacy.control")),
      ),
      el("div", { className: "dialog-foot" }, acceptButton),
    ),
  );
  acceptButton.addEventListener("click", accept);
  layer.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" && event.key !== "Escape") return;
    // Enter on the focused button would otherwise fire a click too, and accept would run a second
    // time.
    event.preventDefault();
    accept();
  });
  document.body.append(layer);
  trapFocus(layer);

  function accept() {
    writeStored(ACCEPTANCE_KEY, "accepted");
    releaseFocus(layer);
    layer.remove();
  }
}
