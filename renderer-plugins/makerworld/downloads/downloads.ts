/*
 * Brings the print profiles of a cloud design into the library, from a grab (`_grabOne`) or for an
 * asset that is already there (`_downloadExistingModel`). Both read the design, let
 * `_resolveProjectProfiles` compare it with the stored files, request what is missing and pass the
 * answer to `_reportProjectProfiles`. When a challenge stops them, `_offerDownloadRecovery` gets
 * what a retry needs, with the attempt and epoch taken at the start. The profile plan, the outcome
 * and the batch are spread into the same object, so their methods call one another through `this`.
 */
import { isChallenge, needsSignIn } from "../cloud/cloud-refusals.ts";
import { firstText } from "../cloud/cloud-values.ts";
import { projectSource } from "../cloud/design-page.ts";
import { showOn } from "../drawer/run-button.ts";
import type { Asset, RemoteAnswer } from "../host-api.ts";
import type {
  CloudRecord,
  Downloads,
  MakerWorld,
  MakerWorldError,
  MakerWorldProfilePlan,
  Region,
} from "../makerworld.ts";
import { batchDownload } from "./batch-download.ts";
import { describeAsset } from "./design-asset.ts";
import { downloadOutcome } from "./download-outcome.ts";
import { profilePlan, waitForTurn } from "./profile-plan.ts";

/**
 * The search is done once with this limit, so an asset left out of its answer counts as absent and
 * the design goes to `importRemote`.
 */
const MOST_ASSETS = 10_000;
const FAILURE_SHOWN_MS = 2000;
const SUCCESS_SHOWN_MS = 3000;

/** Makes assets of designs, and completes those that are there. */
export const downloads: Downloads & ThisType<MakerWorld> = {
  ...profilePlan,
  ...downloadOutcome,
  ...batchDownload,

  async _grabOne(ref, button, { queueItem = null, recoveryOwner = null } = {}) {
    // A retry out of a recovery keeps its owner's number; only a fresh start raises the shared
    // counter.
    const attempt = recoveryOwner?.attempt ?? ++this._downloadAttempt;
    // Read before the first await, so the recovery target carries the epoch of the start even if
    // the plug-in's has changed by then.
    const epoch = this._downloadEpoch;
    const { id, slug } = ref;
    const region = ref.region ?? this._activeRegion();
    showOn(button, this._t("makerworld.downloading"), "disabled");
    try {
      const design = await readDesign(this, id, region);
      const asset = await findAsset(this, id, region);
      // Without an asset the stored files are undefined, which the plan takes as an empty list: no
      // profile counts as present then.
      const plan = await this._resolveProjectProfiles(design, remoteIdOf(design, id), region, asset?.files);
      const answer = asset
        ? await attachMissing(this, asset.id, plan)
        : await this._api.models.importRemote(describeAsset({ ...ref, region }, design, plan));
      return this._reportProjectProfiles(plan, answer, button);
    } catch (failure) {
      const error = failure as MakerWorldError;
      if (isChallenge(error)) {
        const target = { kind: queueItem ? "queue" : "grab", id, slug, region, queueItem, attempt, epoch } as const;
        await this._offerDownloadRecovery(error, target, recoveryOwner);
      }
      // With a button the form is shown in any case. Without one, as for a queue, a form that is
      // already open is left alone.
      if (needsSignIn(error) && (button || !isSigningIn(this))) this._showLoginForm(error.region ?? region);
      // Without a button the caller has to handle the failure. With one it ends here, and the
      // promise is fulfilled with undefined.
      if (!button) throw error;
      const idle = this._t("makerworld.downloadToLibraryBtn");
      if (needsSignIn(error)) {
        showOn(button, idle);
        return;
      }
      if (isChallenge(error)) this._api.ui.notify(this._errorMessage(error), "warning");
      const failed = this._t("makerworld.failedShort");
      showOn(button, failed);
      // The label is compared first: if a new download has begun within the two seconds, its text
      // stays.
      setTimeout(() => button.textContent === failed && showOn(button, idle), FAILURE_SHOWN_MS);
    }
  },

  async _downloadExistingModel({ modelId, sourceUrl, button, recoveryOwner = null }) {
    const attempt = recoveryOwner?.attempt ?? ++this._downloadAttempt;
    const epoch = this._downloadEpoch;
    if (!modelId || !sourceUrl) return;
    const source = projectSource(sourceUrl);
    if (!source) {
      this._api.ui.notify(this._t("detail.networkError"), "warning");
      return;
    }
    const { id, region } = source;
    /** The panel makes new buttons when another asset is shown. */
    const shownButton = () => (button?.isConnected ? button : null);
    // Looked up again at every use, since the panel may have replaced the button during an await.
    // Then null is passed instead.
    showOn(shownButton(), this._t("detail.downloading"), "disabled");
    try {
      const design = await readDesign(this, id, region);
      const { files } = await this._api.models.get(modelId);
      const plan = await this._resolveProjectProfiles(design, remoteIdOf(design, id), region, files);
      const outcome = this._reportProjectProfiles(plan, await attachMissing(this, modelId, plan), shownButton());
      if (outcome.profileOutcome === "complete") {
        setTimeout(() => showOn(shownButton(), this._t("detail.mwDownloadBtn")), SUCCESS_SHOWN_MS);
      }
      return outcome;
    } catch (failure) {
      const error = failure as MakerWorldError;
      if (isChallenge(error)) {
        const target = { kind: "detail", id, region, modelId, attempt, epoch } as const;
        await this._offerDownloadRecovery(error, target, recoveryOwner);
      }
      const message = isChallenge(error) ? this._errorMessage(error) : this._t("detail.downloadFailedShort");
      this._api.ui.notify(message, "warning");
      showOn(shownButton(), this._t(needsSignIn(error) ? "detail.mwDownloadBtn" : "detail.networkError"));
      if (needsSignIn(error)) {
        void this._open(); // the drawer is there at once, and reads the accounts while the form is shown
        this._showLoginForm(error.region ?? region);
      }
      // A recovery must learn that its retry failed. For other callers the notice is enough, and
      // they get undefined.
      if (recoveryOwner) throw error;
    }
  },
};

/** Opening the form again would empty it, and a queue that goes on meanwhile would do so every few seconds. */
function isSigningIn(plugin: MakerWorld): boolean {
  return plugin._q("mwp-login-wrap")?.hidden === false;
}

async function readDesign(plugin: MakerWorld, id: string, region: Region): Promise<CloudRecord> {
  // The wait comes before the request and throws when the plug-in is being switched off, so no
  // request is sent after that.
  await waitForTurn(plugin);
  return plugin._bambuJson(`/v1/design-service/design/${id}`, { region });
}

function remoteIdOf(design: CloudRecord, id: string): string {
  return firstText(design, "modelId", "model_id", "id") || id;
}

/** The asset of a design, however the address of its page is written. */
async function findAsset({ _api }: MakerWorld, id: string, region: Region): Promise<Asset | undefined> {
  const { models } = await _api.models.search({ source: "makerworld", limit: MOST_ASSETS });
  return models.find(({ sourceUrl }) => {
    // Id and region must both match, as the same id in the other region is another design. An
    // address that can't be parsed matches nothing.
    const source = projectSource(sourceUrl);
    return source?.id === id && source.region === region;
  });
}

async function attachMissing(
  { _api }: MakerWorld,
  assetId: string,
  { files }: MakerWorldProfilePlan,
): Promise<RemoteAnswer> {
  // An empty plan sends no request. It is answered like a duplicate, for instance when all
  // profiles are present already.
  return files.length > 0 ? _api.models.downloadRemoteFiles(assetId, files) : { duplicate: true };
}
