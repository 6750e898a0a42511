import { isChallenge } from "../cloud/cloud-refusals.ts";
import { designPage } from "../cloud/design-page.ts";
import { setEnabled, setText } from "../drawer/drawer-elements.ts";
import type {
  ChallengeRecovery,
  MakerWorld,
  MakerWorldDownloadOutcome,
  MakerWorldError,
  MakerWorldRecoveryIntent,
  MakerWorldRecoveryTarget,
  Region,
} from "../makerworld.ts";
import { completeItem } from "./download-queue.ts";

const KINDS: readonly MakerWorldRecoveryTarget["kind"][] = ["grab", "detail", "queue"];
/** In which language each site shows a design, so that its owner can follow the verification. */
const SITE_LANGUAGE: Readonly<Record<Region, string>> = { global: "en", china: "zh" };
const DESIGN_ID = /^[1-9]\d{0,19}$/;
const SLUG = /^[\p{L}\p{N}_-]{0,512}$/u;

/** Shows a website within the program, and answers whether it could. */
const page = window as unknown as {
  openBrowserTab?: (key: string, url: string) => Promise<unknown>;
  desktopBridge?: { browserWorkspace?: unknown };
};

/**
 * What the user can do when the cloud refuses a download with 418: pass the verification on the website, then try that
 * one download again. Only the download that began last can make the offer, and nothing goes on by itself.
 */
export const challengeRecovery: ChallengeRecovery & ThisType<MakerWorld> = {
  async _offerDownloadRecovery(error, target, owner) {
    const refusal = (error ?? {}) as Partial<MakerWorldError>;
    const isOvertaken =
      (owner && owner !== this._downloadRecovery) ||
      (target.attempt !== undefined && target.attempt !== this._downloadAttempt) ||
      target.epoch !== this._downloadEpoch;
    if (this._deactivating || !isChallenge(refusal) || isOvertaken) return;
    if (!KINDS.includes(target.kind) || !this._verificationURL(target)) return;

    this._downloadRecovery = intentOf(target, refusal);
    try {
      await this._open(false);
      if (!this._deactivating) this._renderDownloadRecovery();
    } catch {
      // The download itself tells that it has failed, and the offer is there when the drawer next opens.
    }
  },

  _renderDownloadRecovery() {
    const bar = this._q("mwp-download-recovery");
    if (!bar) return;
    const intent = this._downloadRecovery;
    bar.hidden = !intent;
    if (!intent) return;
    setText(this, "mwp-recovery-message", this._t(intent.messageKey));
    const retryLabel = this._recoveryFlight ? "makerworld.downloading" : "makerworld.returnAndRetry";
    setText(this, "mwp-recovery-retry", this._t(retryLabel));

    const actions = {
      "mwp-recovery-website": () => this._openVerificationWebsite(),
      "mwp-recovery-retry": () => this._retryDownloadRecovery(),
      "mwp-recovery-later": () => {
        if (this._recoveryFlight) return;
        this._downloadRecovery = null;
        this._renderDownloadRecovery();
      },
    };
    for (const [id, action] of Object.entries(actions)) {
      const button = this._q<HTMLButtonElement>(id);
      if (button) button.onclick = action;
      setEnabled(button, !isBusy(this));
    }
  },

  _verificationURL({ id, region }) {
    const isKnown = (typeof id === "string" || typeof id === "number") && DESIGN_ID.test(String(id));
    if (!isKnown || (region !== "global" && region !== "china")) return null;
    return designPage(region, String(id), { language: SITE_LANGUAGE[region] });
  },

  async _openVerificationWebsite() {
    const intent = this._downloadRecovery;
    if (!intent || this._deactivating || isBusy(this)) return;
    const url = this._verificationURL(intent);
    if (!url) return;
    if (!(await showWebsite(url))) {
      this._api.ui.notify(this._t("makerworld.verificationWebsiteUnavailable"), "warning");
    } else if (!this._deactivating && this._downloadRecovery === intent) {
      this._close(); // it would cover the website
    }
  },

  async _retryDownloadRecovery() {
    const intent = this._downloadRecovery;
    if (!intent || !this._verificationURL(intent) || this._deactivating || isBusy(this)) return;
    const { queueItem } = intent;
    if (intent.kind === "queue" && !(queueItem?.status === "failed" && this._queue.items.includes(queueItem))) {
      this._downloadRecovery = null;
      this._renderDownloadRecovery();
      return;
    }
    const flight = {};
    this._recoveryFlight = flight;
    this._renderDownloadRecovery();
    intent.attempt = ++this._downloadAttempt;
    intent.epoch = this._downloadEpoch;
    const isCurrent = () =>
      !this._deactivating &&
      this._downloadRecovery === intent &&
      intent.attempt === this._downloadAttempt &&
      intent.epoch === this._downloadEpoch;
    try {
      const outcome = await downloadAgain(this, intent);
      if (isCurrent() && this._recoveryFlight === flight && outcome?.profileOutcome === "complete") {
        finish(this, intent, outcome);
      }
    } catch (error) {
      if (isCurrent()) this._api.ui.notify(this._errorMessage(error), "warning");
    } finally {
      if (this._recoveryFlight === flight) {
        this._recoveryFlight = null;
        if (!this._deactivating) this._renderDownloadRecovery();
      }
    }
  },
};

function intentOf(target: MakerWorldRecoveryTarget, { code }: Partial<MakerWorldError>): MakerWorldRecoveryIntent {
  const { kind, id, region, slug, modelId, queueItem } = target;
  const isPassable = code === "MAKERWORLD_CHALLENGE_REQUIRED";
  return {
    kind,
    id: String(id),
    region,
    slug: typeof slug === "string" && SLUG.test(slug) ? slug : "",
    messageKey: isPassable ? "makerworld.challengeRequired" : "makerworld.requestBlocked",
    ...(kind === "detail" && { modelId: String(modelId) }),
    ...(kind === "queue" && queueItem && { queueItem }),
  };
}

async function showWebsite(url: string): Promise<boolean> {
  // Without a browser here, the page would only take the library away to say so.
  if (!page.desktopBridge?.browserWorkspace) return false;
  try {
    return (await page.openBrowserTab?.("makerworld-verification", url)) === true;
  } catch {
    return false;
  }
}

/** While others still download, nothing may be tried again. */
function isBusy({ _recoveryFlight, _queue, _batchDownloading }: MakerWorld): boolean {
  return Boolean(_recoveryFlight || _queue.running || _batchDownloading);
}

function downloadAgain(plugin: MakerWorld, intent: MakerWorldRecoveryIntent) {
  const { kind, id, region, slug, modelId = "", queueItem = null } = intent;
  if (kind === "detail") {
    return plugin._downloadExistingModel({ modelId, sourceUrl: designPage(region, id), recoveryOwner: intent });
  }
  return plugin._grabOne({ id, region, slug }, null, { queueItem, recoveryOwner: intent });
}

/** The rest of the queue stays paused: the cloud may still refuse. */
function finish(plugin: MakerWorld, { queueItem }: MakerWorldRecoveryIntent, outcome: MakerWorldDownloadOutcome): void {
  if (queueItem) {
    completeItem(queueItem, outcome);
    plugin._queueSave();
    plugin._renderQueue();
    plugin._updateQBadge();
  }
  plugin._downloadRecovery = null;
  plugin._api.ui.notify(plugin._t("makerworld.recoveryDownloadComplete"), "success");
}
