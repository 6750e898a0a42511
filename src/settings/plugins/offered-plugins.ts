/*
 * Shows the official catalogue's stable releases and installs or updates them on a click.
 * Rendering joins the remote catalogue with the installed plug-ins, so that each offer knows its
 * installed version, and from that the card's button becomes install, update or a disabled
 * "installed". A click looks up its offer in the shared `offers`, asks for confirmation, installs,
 * and then calls `onChange`. As in the installed list, a guard drops overtaken answers.
 */
import { apiClient } from "../../shell/api.ts";
import { desktopBridge } from "../../shell/desktop-bridge.ts";
import { byId, el, setText } from "../../shell/element.ts";
import { failureReason } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { createLateAnswerGuard } from "../../shell/late-answers.ts";
import { createKeptRows } from "../../shell/lists/kept-rows.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import { showToast } from "../../shell/toast.ts";
import { pluginAbout } from "./plugin-about.ts";
import { confirmRemoteInstall, installRemotePlugin, type OfferedRelease } from "./plugin-install.ts";

/** A plug-in that the official catalogue offers. */
interface OfferedPlugin {
  id: string;
  name: string;
  description: string;
  author: string;
  permissions?: string[];
  catalog: { verified: boolean };
  channels: { stable?: StableRelease };
}

interface StableRelease {
  version: string;
  bytes: number;
  dependencies?: Record<string, string>;
  releaseNotes?: string;
}

/**
 * An offer that can be shown: its stable release is certain, and an undefined `installedVersion`
 * means that the plug-in isn't installed.
 */
interface Offer extends OfferedPlugin {
  stable: StableRelease;
  installedVersion: string | undefined;
}

const BUTTONS = {
  install: { icon: "download", text: "settings.pluginRemoteInstall" },
  update: { icon: "refresh", text: "settings.pluginRemoteUpdate" },
  none: { icon: "check", text: "settings.pluginRemoteInstalled" },
} as const;

const answers = createLateAnswerGuard();
const showCards = createKeptRows(({ id }: Offer) => id, createOfferCard);
/**
 * The offers drawn last, in which a click finds the release that its card shows.
 */
let offers: readonly Offer[] = [];

/** Binds the cards of the official catalogue. `onChange` is called whenever something was installed. */
export function bindOfferedPlugins(onChange: () => Promise<void>): void {
  byId("rp-remote-list")?.addEventListener("click", async ({ target }) => {
    const button = (target as Element).closest<HTMLButtonElement>(".rp-remote-install-btn");
    const offer = offers.find(({ id }) => id === button?.dataset.pluginId);
    if (!button || !offer) return;
    if (!desktopBridge()) return showToast(translate("settings.desktopOnly"), "error");
    // Fixed before the dialog opens, so the version installed is the one that was confirmed, even
    // if the list is drawn anew meanwhile.
    const release: OfferedRelease = { pluginId: offer.id, channel: "stable", version: offer.stable.version };
    // Carries the answer out of the callback. The question and the installation are separate
    // steps, so the "installing" text appears only once the user has agreed.
    let isConfirmed = false;
    await disableDuring(button, async () => {
      isConfirmed = await confirmRemoteInstall(release);
    });
    if (!isConfirmed) return;
    await disableDuring(button, () => installRemotePlugin(release), translate("settings.installing"));
    // `installRemotePlugin` reports its failures itself and doesn't throw them, so this is reached
    // after a failed attempt too.
    await onChange();
  });
}

export async function renderRemoteCatalog(): Promise<void> {
  answers.forget();
  const isWanted = answers.ask();
  if (offers.length === 0) setText("rp-remote-empty", translate("settings.pluginRemoteLoading"));
  try {
    // Both answers are needed: without the installed versions the buttons couldn't be chosen. If
    // either request fails, the list is emptied and the reason shown.
    const [{ plugins }, installed] = await Promise.all([
      apiClient.get<{ plugins: OfferedPlugin[] }>("/api/plugins/remote-catalog"),
      apiClient.get<{ plugins: { id: string; version: string }[] }>("/api/plugins"),
    ]);
    if (!isWanted()) return;
    const versions = new Map(installed.plugins.map(({ id, version }) => [id, version]));
    // Plug-ins without a stable release drop out here, so a catalogue that has none of these
    // counts as empty.
    const stable = plugins.flatMap((plugin) => {
      const { stable } = plugin.channels;
      return stable ? [{ ...plugin, stable, installedVersion: versions.get(plugin.id) }] : [];
    });
    show(stable, stable.length === 0 ? translate("settings.pluginRemoteEmpty") : "");
  } catch (error) {
    if (isWanted()) show([], translate("settings.pluginRemoteUnavailable", failureReason(error)));
  }
}

/** -1, 0 or 1 by the first three numbers alone: a version and its prereleases are the same. */
export function compareCatalogVersions(one: string, other: string): number {
  // Splits at dots, plus signs and hyphens, and whatever isn't a number counts as 0:
  // "2.0.0-beta.1" becomes 2, 0, 0, 0, 1, of which the first three are compared. That makes it
  // equal to "2.0.0".
  const [left, right] = [one, other].map((version) => version.split(/[.+-]/).map((part) => Number(part) || 0));
  // Missing places count as 0, so "1.2" equals "1.2.0".
  const differences = [0, 1, 2].map((place) => Math.sign((left?.[place] ?? 0) - (right?.[place] ?? 0)));
  // The first place that differs decides: "1.10.0" against "1.9.3" gives 0, 1, -1 and therefore 1,
  // where comparing text would put "1.10.0" first.
  return differences.find(Boolean) ?? 0;
}

function show(listed: readonly Offer[], message: string): void {
  offers = listed;
  showCards(byId("rp-remote-list"), listed);
  setText("rp-remote-empty", message);
}

/** The button stays while the rest is drawn anew. */
function createOfferCard(id: string) {
  // These elements are made once per id, and `showOffer` just changes what is in them. So a button
  // that `disableDuring` holds is still the one on the page after a redraw.
  const about = el("div", { className: "rp-about" });
  const button = el("button", {
    type: "button",
    className: "btn btn-small rp-remote-install-btn",
    "data-plugin-id": id,
  });
  const root = el("article", { className: "rp-card rp-remote-card" }, icon("download", 24), about, button);
  return { root, show: showOffer };

  function showOffer(offer: Offer): void {
    const { stable, installedVersion, catalog } = offer;
    const offered = offeredAction(offer);
    // Rounded, but never 0: 300 bytes show as 1, and 1536 bytes as 2.
    const kilobytes = Math.max(1, Math.round(stable.bytes / 1024));
    // The offer brings id, name, author and permissions, and the release spread after it brings
    // version, dependencies and release notes.
    about.replaceChildren(
      ...pluginAbout({
        ...offer,
        ...stable,
        badges: [
          el("span", { className: "hint" }, translate("settings.pluginSourceRemote")),
          catalog.verified && el("span", { className: "hint" }, translate("settings.pluginVerified")),
        ],
        facts: [
          translate("settings.pluginPackageSize", kilobytes),
          ...(installedVersion === undefined ? [] : [translate("settings.pluginInstalledVersion", installedVersion)]),
        ],
        labels: [],
      }),
    );
    button.replaceChildren(icon(BUTTONS[offered].icon), translate(BUTTONS[offered].text));
    button.disabled = offered === "none";
  }
}

/**
 * An installed version that is equal or newer gives "none", so a downgrade is never offered. The
 * same holds for an installed prerelease of the offered version, as the comparison ignores that
 * part.
 */
function offeredAction({ stable, installedVersion }: Offer): keyof typeof BUTTONS {
  if (installedVersion === undefined) return "install";
  return compareCatalogVersions(stable.version, installedVersion) > 0 ? "update" : "none";
}
