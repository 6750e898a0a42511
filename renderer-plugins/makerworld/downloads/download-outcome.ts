import { showOn } from "../drawer/run-button.ts";
import type { RemoteAnswer } from "../host-api.ts";
import type { Downloads, MakerWorld, MakerWorldDownloadOutcome, MakerWorldProfilePlan } from "../makerworld.ts";

/** Tells whether all print profiles of a design are in the library now. */
export const downloadOutcome: Pick<Downloads, "_reportProjectProfiles"> & ThisType<MakerWorld> = {
  _reportProjectProfiles(plan, answer, button) {
    const outcome = judge(plan, answer);
    if (outcome.profileOutcome === "complete") {
      showOn(
        button,
        this._t(answer.duplicate ? "makerworld.alreadyExists" : "makerworld.alreadyInLibrary"),
        "disabled",
      );
    } else {
      this._api.ui.notify(describeMissing(this, outcome), "warning");
      showOn(button, this._t("makerworld.retryMissing"));
    }
    window.dispatchEvent(new CustomEvent("qv:refresh-library"));
    return outcome;
  },
};

export function describeMissing({ _t }: Pick<MakerWorld, "_t">, outcome: MakerWorldDownloadOutcome): string {
  const { profileOutcome, confirmed, total } = outcome;
  if (profileOutcome === "unknown") return _t("makerworld.profileUnknown");
  return _t("makerworld.profilePartial", confirmed, total, total - confirmed);
}

function judge(plan: MakerWorldProfilePlan, answer: RemoteAnswer): MakerWorldDownloadOutcome {
  const { expected, already, files, total, skippedLegacy } = plan;
  const listed = answer.model?.files ?? answer.files;
  const saved = Array.isArray(listed) ? listed : null;
  const confirmed = new Set(already);
  for (const { downloaded, mediaId } of saved ? [...saved, ...(answer.reusedFiles ?? [])] : []) {
    if (downloaded && mediaId && expected.has(mediaId)) confirmed.add(mediaId);
  }
  const mayHoldMore = saved?.some(({ mediaId }) => !mediaId) && confirmed.size < total;
  const isUnknown = skippedLegacy || (!saved && files.length > 0) || mayHoldMore;
  const isComplete = confirmed.size === total;
  return {
    ...answer,
    profileOutcome: isUnknown ? "unknown" : isComplete ? "complete" : "partial",
    confirmed: confirmed.size,
    total,
  };
}
