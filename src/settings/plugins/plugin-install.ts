/*
 * Installs plug-ins from a local path or the official catalogue and starts them. Both ways run in
 * the order ask, install, start, and a refusal ends them before the installing request. For a
 * local plug-in an inspecting request supplies the permissions to ask about; for a remote one the
 * server's dependency plan does, and its caller must confirm before it calls the installation.
 * Local results go to the message line, remote ones to toasts and the failure report.
 */
import { textsOf } from "../../../common/exact-record.ts";
import { isAdmissionRefusal } from "../../plugins/admission-refusal.ts";
import { apiClient } from "../../shell/api.ts";
import { desktopBridge } from "../../shell/desktop-bridge.ts";
import { failureReason, reportFailure } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { confirmDialog, promptDialog } from "../../shell/overlays/dialogs.ts";
import { showToast } from "../../shell/toast.ts";
import { createMessageLine } from "./message-line.ts";
import { sensitiveInstallPermissions } from "./plugin-permissions.ts";
import { startPlugin } from "./plugin-runtime.ts";

/** One version of a plug-in of the official catalogue. */
export interface OfferedRelease {
  pluginId: string;
  channel: "stable";
  version: string;
}

interface InstalledPlugin {
  pluginId: string;
  name?: string;
  version: string;
}

/**
 * A step of the dependency plan, which the user gets to see before agreeing.
 */
interface PlannedPlugin {
  id: string;
  name: string;
  version: string;
  /** "installed" is there already, and will do. */
  action: "install" | "installed";
  permissions: unknown;
}

const RESULT_SHOWN_MS = 6000;

/**
 * One line for all local installs: every new text stops the timer of the one before, so an old
 * result can't clear a newer message.
 */
const say = createMessageLine("rp-install-msg");

/** The path of a folder or an archive on this computer; nothing when that is cancelled. */
export async function chooseLocalPlugin(): Promise<string | null | undefined> {
  const desktop = desktopBridge();
  // The desktop's own dialog picks the path; elsewhere the user types it.
  if (desktop) return desktop.showPluginDialog();
  const path = await promptDialog(translate("installPluginPrompt"), { title: translate("installPluginTitle") });
  // A missing answer comes out as undefined, and one of blanks alone as an empty string, so
  // callers should test for both.
  return path?.trim();
}

/** Installs such a plug-in. Whoever doesn't want its permissions keeps what was there before. */
export async function installLocalPlugin(sourcePath: string): Promise<void> {
  say(translate("settings.installing"));
  try {
    // The first of two requests for the same path. This one has `inspectOnly` set and its answer
    // feeds the question; the one that installs follows after consent.
    const inspected = await postInstall({ sourcePath, inspectOnly: true });
    if (!(await confirmPermissions(inspected))) {
      say(translate("settings.localInstallCancelled"), "quiet");
      return;
    }
    const installed = await postInstall({ sourcePath });
    // A plug-in that may not run doesn't throw here, so the success text below still appears for
    // it: it is installed all the same.
    await startInstalled([installed.pluginId]);
    say(installedText(installed), "ok", RESULT_SHOWN_MS);
  } catch (error) {
    say(failureReason(error), "danger", RESULT_SHOWN_MS);
  }
}

/** Tells what would be installed with the plug-in, and asks. */
export async function confirmRemoteInstall(release: OfferedRelease): Promise<boolean> {
  try {
    const path = "/api/plugins/remote-dependency-plan";
    // Asked for before the dialog, so that the message can name every plug-in of the plan with its
    // permissions.
    const { nodes } = await apiClient.post<{ nodes: PlannedPlugin[] }>(path, release);
    const message = [
      translate("settings.pluginRemoteConfirm", release.pluginId, release.version),
      translate("settings.pluginDependencyPlanTitle"),
      ...nodes.map(plannedText),
      translate("settings.pluginTrustNotice"),
    ].join("\n\n");
    // The `await` matters: without it a rejected dialog would bypass the `catch` below.
    return await confirmDialog(message, {
      title: translate("settings.pluginRemoteConfirmTitle"),
      confirmText: translate("settings.pluginRemoteInstall"),
      danger: true,
    });
  } catch (error) {
    reportFailure(error);
    // Without a plan there is no consent, so a failure counts as a refusal and the caller installs
    // nothing.
    return false;
  }
}

export async function installRemotePlugin(release: OfferedRelease): Promise<void> {
  try {
    const path = "/api/plugins/install-remote";
    const installed = await apiClient.post<InstalledPlugin & { installedPlugins: string[] }>(path, release);
    // The list can name more than the chosen plug-in, and its order is the order of starting.
    await startInstalled(installed.installedPlugins);
    showToast(installedText(installed), "success");
  } catch (error) {
    reportFailure(error);
  }
}

function postInstall(request: { sourcePath: string; inspectOnly?: boolean }) {
  return apiClient.post<InstalledPlugin & { permissions?: unknown }>("/api/plugins/install", request);
}

async function confirmPermissions({ pluginId, name, permissions }: InstalledPlugin & { permissions?: unknown }) {
  const declared = textsOf(permissions);
  // One sensitive permission is enough to ask, and the message then lists all that are declared.
  // With none, the installation goes on without a question.
  if (!declared.some((permission) => sensitiveInstallPermissions.has(permission))) return true;
  const message = [
    translate("settings.localInstallPermissionsHint", name || pluginId),
    `${translate("settings.pluginPermissionsLabel")}\n${permissionLines(declared)}`,
    translate("settings.pluginTrustNotice"),
  ].join("\n\n");
  return confirmDialog(message, {
    title: translate("settings.localInstallPermissionsTitle"),
    confirmText: translate("settings.localInstallEnableBtn"),
    danger: true,
  });
}

/** Each needs those before it, so the first that may not run ends it. It stays installed, and its card says why. */
async function startInstalled(pluginIds: readonly string[]): Promise<void> {
  try {
    // One after another rather than at once, so each start is finished before the next begins.
    for (const pluginId of pluginIds) await startPlugin(pluginId);
  } catch (error) {
    // Other errors go on to the callers, which show them as a failed installation.
    if (!isAdmissionRefusal(error)) throw error;
  }
}

/**
 * Gives a line such as "<will install>: Name v1.2.0" with the permissions indented beneath it.
 * Plug-ins that are there already are listed as well, with their own wording.
 */
function plannedText({ id, name, version, action, permissions }: PlannedPlugin): string {
  const isNew = action === "install";
  const planned = translate(
    isNew ? "settings.pluginDependencyWillInstall" : "settings.pluginDependencyAlreadyInstalled",
  );
  return `${planned}: ${name || id} v${version}\n${permissionLines(textsOf(permissions))}`;
}

function permissionLines(permissions: readonly string[]): string {
  if (permissions.length === 0) return `    ${translate("settings.pluginNoPermissions")}`;
  // The mark and the two blanks that replace it are equally many characters, so sensitive and
  // other permissions begin at the same place in the line.
  return permissions
    .map((permission) => `    ${sensitiveInstallPermissions.has(permission) ? "⚠ " : "  "}${permission}`)
    .join("\n");
}

function installedText({ pluginId, name, version }: InstalledPlugin): string {
  return translate("settings.installedToast", name || pluginId, version);
}
