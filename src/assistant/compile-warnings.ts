/*
 * Builds a notice listing a plan's warnings and places it above the library. It goes at a click or
 * when its time is up, whichever comes first.
 */
import { el } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { placeAboveLibrary } from "./above-library.ts";

const SHOWN_FOR_MS = 30_000;

/** Says above the library what is doubtful about a plan, for half a minute. */
export function showCompileWarnings(warnings: readonly string[] = []): void {
  // Without warnings no box appears, so callers can pass on an optional list unchecked.
  if (warnings.length === 0) return;
  const close = el("button", { type: "button", className: "btn btn-small" }, translate("agentInbox.close"));
  const box = el(
    "section",
    { className: "agent-notice", role: "status" },
    el(
      "div",
      {},
      el("b", {}, translate("workflowPanel.compileWarningsTitle")),
      el("ul", {}, ...warnings.map((warning) => el("li", {}, warning))),
    ),
    close,
  );
  close.addEventListener("click", () => box.remove());
  // The timer isn't cancelled by the close button; removing a box that is already gone does
  // nothing.
  setTimeout(() => box.remove(), SHOWN_FOR_MS);
  placeAboveLibrary(box);
}
