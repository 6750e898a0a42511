/*
 * Lists the desktop window's browser extensions and lets the user install one from a folder or
 * uninstall one. Everything goes through the desktop bridge; without it the pane shows a hint and
 * hides the install button. A click leads to a folder or confirmation dialog, then to the bridge
 * call with the button disabled, and after success the list is fetched again. Install results
 * appear in the pane's message line, uninstall results as toasts.
 */
import type { BrowserExtension } from "../../../common/desktop-records.ts";
import { desktopBridge } from "../../shell/desktop-bridge.ts";
import { byId, el, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { confirmDialog } from "../../shell/overlays/dialogs.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import { showToast } from "../../shell/toast.ts";
import { createMessageLine } from "./message-line.ts";

const RESULT_SHOWN_MS = 5000;

const say = createMessageLine("pm-install-msg");

/** Binds the list of the browser extensions that the desktop window has. */
export function bindExtensions(): void {
  const install = byId<HTMLButtonElement>("pm-install-btn");
  install?.addEventListener("click", () => void installExtensionFromFolder(install));
  // One listener on the list serves all cards, because `renderExtensionList` replaces them and
  // listeners on their buttons would go with them.
  byId("pm-list")?.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLButtonElement>(".pm-uninstall-btn");
    if (button?.dataset.extensionId) void pmUninstall(button.dataset.extensionId, button);
  });
}

export async function renderExtensionList(): Promise<void> {
  const desktop = desktopBridge();
  setHidden("pm-install-btn", !desktop);
  // The old rows stay until the answer is there. Without the desktop nothing is asked, and the
  // empty list leads to the `settings.desktopOnly` text instead of `settings.noExtensions`.
  const extensions = desktop ? await desktop.listExtensions() : [];
  const none = translate(desktop ? "settings.noExtensions" : "settings.desktopOnly");
  const rows = extensions.length > 0 ? extensions.map(extensionCard) : [el("p", { className: "hint" }, none)];
  byId("pm-list")?.replaceChildren(...rows);
}

async function installExtensionFromFolder(button: HTMLButtonElement): Promise<void> {
  const folder = await desktopBridge()?.showFolderDialog();
  // No bridge and no chosen folder both end here, before the button or the message line has
  // changed.
  if (folder) await disableDuring(button, () => install(folder));
}

async function install(folder: string): Promise<void> {
  say(translate("settings.installing"));
  // The bridge can be taken for granted here, since the folder came from its dialog.
  const answer = await desktopBridge()!.installExtension(folder);
  if (answer.ok) {
    // The success message is set before the list is fetched, so it doesn't wait for that. It
    // clears itself after 5 seconds, unlike the progress text above.
    say(translate("settings.installedToast", answer.name, answer.version || "?"), "ok", RESULT_SHOWN_MS);
    await renderExtensionList();
  } else {
    say(translate("settings.installFailedToast", answer.error ?? ""), "danger", RESULT_SHOWN_MS);
  }
}

async function pmUninstall(id: string, button: HTMLButtonElement): Promise<void> {
  const [title, confirmText] = [translate("uninstallPluginTitle"), translate("settings.uninstallBtn")];
  // Asked before the button is disabled, so cancelling leaves the card as it was.
  if (!(await confirmDialog(translate("confirmUninstallPlugin"), { title, confirmText, danger: true }))) return;
  await disableDuring(button, () => uninstall(id), translate("settings.uninstalling"));
}

async function uninstall(id: string): Promise<void> {
  const answer = await desktopBridge()!.uninstallExtension(id);
  if (answer.ok) {
    showToast(translate("settings.pluginUninstalled"), "success");
    await renderExtensionList();
  } else {
    showToast(translate("settings.uninstallFailedPrefix") + (answer.error ?? ""), "error");
  }
}

/**
 * The card shows the first 8 characters of the id, so "abcdefghijklmnop" reads "abcdefgh…". The
 * button carries the full id, which the click handler reads back.
 */
function extensionCard({ id, name, version, description }: BrowserExtension): HTMLElement {
  const uninstall = el(
    "button",
    { type: "button", className: "btn btn-small btn-quiet danger pm-uninstall-btn", "data-extension-id": id },
    translate("settings.uninstallBtn"),
  );
  return el(
    "article",
    { className: "rp-card pm-card" },
    icon("puzzle", 24),
    el(
      "div",
      { className: "rp-about" },
      el("div", { className: "rp-title" }, el("b", { className: "cut", title: name }, name)),
      description && el("p", {}, description),
      el("p", { className: "hint num" }, `v${version || "?"} · ID: ${id.slice(0, 8)}…`),
    ),
    uninstall,
  );
}
