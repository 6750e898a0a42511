/*
 * Shows the assets of the inbox one after the other in an overlay and has each of them archived,
 * ignored or deleted. Entering fetches the queue, whose first asset is the one shown; buttons and
 * keys both lead to settleShownAsset, which waits for the decision, takes the asset out, shows the
 * next and has the library fetched again. An asset whose decision returns false or throws stays in
 * front. Leaving hides the overlay and empties the queue. initReviewMode is meant to run once, as
 * it adds listeners to the document and the store.
 */
import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { assetCoverUrl } from "../../shell/assets/asset-addresses.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { formatDate } from "../../shell/date-texts.ts";
import { compactList, formatBytes } from "../../shell/display-values.ts";
import { byId, el, setHidden, setText } from "../../shell/element.ts";
import { type TextKey, translate } from "../../shell/i18n.ts";
import { createLateAnswerGuard } from "../../shell/late-answers.ts";
import { releaseFocus, trapFocus } from "../../shell/overlays/a11y.ts";
import { confirmDialog } from "../../shell/overlays/dialogs.ts";
import { topLayer } from "../../shell/overlays/layers.ts";
import { libraryStore } from "../../shell/store.ts";
import { showToast } from "../../shell/toast.ts";
import { decideInboxAsset } from "./inbox-decision.ts";

let app: Pick<AppContext, "fetchModels" | "getActiveView"> = standBy;
/** What is still to be decided; the first asset is the one shown. */
let queue: Asset[] = [];
/**
 * The progress is this number less what is left in the queue: two at entry and one left reads "1 /
 * 2".
 */
let countAtEntry = 0;
/** The asset shown stays until its decision has arrived; a second one would come too late for it. */
let isDeciding = false;
const entries = createLateAnswerGuard();

/** What can become of an asset. False when it stays as it is. */
type Decision = (asset: Asset) => Promise<boolean>;
/**
 * Serves the buttons as well as the keys. The keys are in lower case, because useKey compares them
 * with the pressed key in lower case: "Delete" becomes "delete", and "A" works like "a".
 */
const decisions: readonly { buttonId: string; key: string; decide: Decision }[] = [
  { buttonId: "rm-approve-btn", key: "a", decide: ({ id }) => takeFromInbox(id, "archive", "html.rmApprovedToast") },
  { buttonId: "rm-ignore-btn", key: "x", decide: ({ id }) => takeFromInbox(id, "ignore", "html.rmIgnoredToast") },
  { buttonId: "rm-delete-btn", key: "delete", decide: moveToTrash },
];

/** Binds the mode that shows the inbox one asset at a time and takes one decision for each. */
export function initReviewMode(given: typeof app): void {
  app = given;
  byId("review-mode-btn")?.addEventListener("click", () => void enterReviewMode());
  byId("rm-close-btn")?.addEventListener("click", leaveReviewMode);
  for (const { buttonId, decide } of decisions) {
    byId(buttonId)?.addEventListener("click", () => void settleShownAsset(decide));
  }
  // A cover that can't be loaded is treated like an asset without one.
  byId("rm-cover-img")?.addEventListener("error", () => showPicture(null));
  document.addEventListener("keydown", useKey);
  // Shown once right away, as the next models:changed may be long in coming.
  showEntryButton();
  libraryStore.on("models:changed", showEntryButton);
}

export async function enterReviewMode(): Promise<void> {
  const overlay = byId("review-mode-overlay");
  if (!overlay) return;
  entries.forget(); // of two clicks only the second opens anything
  const counts = entries.ask();
  const answer = await apiClient.get<{ models?: Asset[] }>("/api/models?inbox_status=inbox&limit=500&sort=date");
  // A later entry has asked in the meantime, and its answer is the one to show.
  if (!counts()) return;
  // Holds at most the 500 assets asked for; the progress counts these and not the whole inbox.
  queue = answer.models ?? [];
  countAtEntry = queue.length;
  render();
  // Filled before it is shown, so the asset of an earlier visit doesn't appear. It has to be
  // visible before the focus is set, since a hidden element can't take it.
  overlay.hidden = false;
  trapFocus(overlay);
  overlay.focus(); // no button has it, so that a key held down too long decides nothing
}

export function leaveReviewMode(): void {
  const overlay = byId("review-mode-overlay");
  if (!overlay) return;
  releaseFocus(overlay);
  overlay.hidden = true;
  // With nothing in the queue, settleShownAsset returns at once.
  queue = [];
}

function showEntryButton(): void {
  setHidden("review-mode-btn", app.getActiveView().type !== "inbox");
}

function useKey(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, altKey } = event;
  // Another layer on top, such as the question before deleting, has the keys to itself.
  if (event.defaultPrevented || ctrlKey || metaKey || altKey || topLayer() !== byId("review-mode-overlay")) return;
  if (document.activeElement?.closest("input, textarea, select")) return;
  const decision = decisions.find((candidate) => candidate.key === key.toLowerCase());
  if (key !== "Escape" && !decision) return;
  event.preventDefault();
  // Checked after preventDefault: a key held down is still kept from the browser, but decides only
  // once.
  if (event.repeat) return;
  if (decision) void settleShownAsset(decision.decide);
  else leaveReviewMode();
}

async function settleShownAsset(decide: Decision): Promise<void> {
  // Remembered before waiting, since the queue may be another one when the decision arrives.
  const asset = queue[0];
  if (!asset || isDeciding) return;
  isDeciding = true;
  try {
    if (!(await decide(asset))) return;
  } finally {
    // Runs after a refusal and an error as well; otherwise no further decision would be possible.
    isDeciding = false;
  }
  // Taken out by its id and not by its place: if the mode was left and entered again meanwhile,
  // another asset may be in front.
  queue = queue.filter(({ id }) => id !== asset.id);
  render();
  // Comes last, so the next asset is shown without waiting for the library.
  await app.fetchModels();
}

/** An asset that is gone leaves the queue like any other: it would only block the rest. */
async function takeFromInbox(id: string, decision: "archive" | "ignore", doneText: TextKey): Promise<boolean> {
  const outcome = await decideInboxAsset(id, decision, () => showToast(translate(doneText)));
  // "done" and "failed" both give true and move on; "refused" keeps the asset for another try.
  return outcome !== "refused";
}

async function moveToTrash({ id, name }: Asset): Promise<boolean> {
  const title = translate("deleteModelTitle");
  const question = translate("confirmDeleteModelWithFiles", name);
  // Cancelling gives false, so the asset stays in front and nothing is sent.
  if (!(await confirmDialog(question, { title, confirmText: title, danger: true }))) return false;
  // If this throws, neither the notice nor the return is reached, and the asset stays in the
  // queue.
  await apiClient.delete(`/api/models/${encodeURIComponent(id)}`);
  showToast(translate("html.rmDeletedToast"));
  return true;
}

function render(): void {
  setText("rm-progress", translate("html.rmProgress", countAtEntry - queue.length, countAtEntry));
  const [asset] = queue;
  // The body and the actions are shown only while there is an asset, the closing words only when
  // there is none, which includes an inbox that was empty from the start.
  for (const id of ["rm-body", "rm-actions"]) setHidden(id, !asset);
  setHidden("rm-done", Boolean(asset));
  if (asset) showAsset(asset);
  else byId("rm-close-btn")?.focus(); // the button that had it has gone
}

function showAsset(asset: Asset): void {
  showPicture(assetCoverUrl(asset));
  setText("rm-name", asset.name);
  const { source, totalSizeBytes, addedAt } = asset;
  // A missing fact is dropped before joining, so no separator stands alone: all three give "web ·
  // 2.0 KB · 11/14/2026", without a source it begins with the size.
  const facts = [source, formatBytes(totalSizeBytes), addedAt && formatDate(addedAt)];
  setText("rm-meta", facts.filter(Boolean).join(" · "));
  const tags = compactList(asset.tags).map((tag) =>
    el("span", { className: "chip", dir: "auto" }, el("span", {}, tag)),
  );
  byId("rm-tags")?.replaceChildren(...tags);
}

function showPicture(address: string | null): void {
  const image = byId<HTMLImageElement>("rm-cover-img");
  if (image && address) image.src = address;
  else image?.removeAttribute("src");
  setHidden("rm-cover-img", !address);
  setHidden("rm-no-cover", Boolean(address));
}
