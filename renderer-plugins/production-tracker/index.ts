/*
 * Ties the tracker together: one set of records feeds the badges in the card grid and the zone in
 * the detail panel. `activate` wires the listeners and leaves the list of assets to load in the
 * background; when that list or later changes have been read, `showAll` draws both places again.
 * The current filter and the cost per gram live here, and the other parts get them as an argument
 * or through a function. The steps that undo all this gather in `cleanUps`, which the returned
 * function runs in order, while `deactivate` takes the zone from the page.
 */
import { findNumber, readTypedNumber } from "../../common/typed-number.ts";
import { el } from "../shared/element.ts";
import { applyCardDecor, removeCardDecor } from "./card-decoration.ts";
import { createDetailZone } from "./detail-zone.ts";
import { DEFAULT_COST_PER_GRAM } from "./material-estimate.ts";
import { createPrintLog } from "./print-log.ts";
import { createProductionRecords } from "./production-records.ts";
import { nextFilter, statusOf } from "./production-states.ts";
import { page, type TrackerApi } from "./tracker-api.ts";
import { TRACKER_STYLE } from "./tracker-style.ts";

/** Follows the assets through production: their states, what they cost, and when they were printed. */
export async function activate(api: TrackerApi): Promise<() => Promise<void>> {
  const { t, onLangChanged } = api.i18n;
  // A failed read, a missing value and a number that isn't above 0 all lead to the default.
  let costPerGram = toCost(await api.storage.get("costPerGram").catch(() => undefined)) ?? DEFAULT_COST_PER_GRAM;
  let filter: number | null = null;
  /** What was asked for before the end can be answered after it. */
  let isStopped = false;
  const records = createProductionRecords(api, showAll);
  // The cost is passed as a function, because the user can change it while the zone lives on.
  const zone = createDetailZone({ api, records, costPerGram: () => costPerGram, onStatusChanged: decorateCards });
  // Stopping the zone is waited for like the other steps, since it may still have a typed price to
  // store.
  const cleanUps: (() => unknown)[] = [records.stop, zone.stop];

  const style = el("style", { id: "pt-style" }, TRACKER_STYLE);
  document.head.append(style);
  cleanUps.push(() => style.remove());

  // Thousands of assets may come, and the plug-ins behind this one wait for its start only.
  void records.loadAll().then(showAll);
  listen(document, "qv:model-opened", (event) => showAsset((event as CustomEvent).detail?.id));
  watchCards();

  const toolbarButton = api.ui.addToolbarButton({
    label: t("productionTracker.toolbarAll"),
    tooltip: t("productionTracker.filterTooltip"),
    onClick: cycleFilter,
  });
  const logPrint = createPrintLog(api);
  listen(document.getElementById("open-slicer-btn"), "click", () => void logPrint(currentId()));
  cleanUps.push(api.events.subscribe("model.updated", ({ payload }) => payload?.id && records.noteChange(payload.id)));

  const command = api.ui.addCommand({ id: "set-cost-per-gram", label: commandLabel(), handler: askForCost });
  cleanUps.push(() => api.ui.removeCommand("set-cost-per-gram"));
  cleanUps.push(onLangChanged(translate));
  showAsset(currentId());

  return async () => {
    // Set before the first wait below, because `showAsset` and `decorateCards` look at it, and
    // badges drawn after their removal would stay.
    isStopped = true;
    removeCardDecor();
    for (const cleanUp of cleanUps) {
      try {
        await cleanUp();
      } catch {
        // What can't be undone keeps nothing else from being undone.
      }
    }
  };

  function listen(target: EventTarget | null, type: string, listener: (event: Event) => void): void {
    target?.addEventListener(type, listener);
    cleanUps.push(() => target?.removeEventListener(type, listener));
  }

  /** However many cards come at once, they are decorated once, before they are seen. */
  function watchCards(): void {
    const grid = document.getElementById("card-grid");
    if (!grid) return;
    let frame = 0;
    const cards = new MutationObserver(() => {
      // The first change asks for a frame, and the number it leaves keeps further ones from asking
      // until the callback sets 0 again.
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        decorateCards();
      });
    });
    // This watches direct children only. A badge goes inside its card, so decorating doesn't set
    // off the observer again.
    cards.observe(grid, { childList: true });
    cleanUps.push(() => {
      cards.disconnect();
      cancelAnimationFrame(frame);
    });
    decorateCards();
  }

  function showAll(): void {
    showAsset(currentId());
    decorateCards();
  }

  function showAsset(id: string | null): void {
    if (!isStopped) void zone.renderDetail(id);
  }

  function decorateCards(): void {
    if (!isStopped) applyCardDecor({ records, filter, describe: (status) => statusOf(t, status) });
  }

  function cycleFilter(): void {
    filter = nextFilter(filter);
    labelToolbarButton();
    decorateCards();
    api.ui.notify(
      filter === null
        ? t("productionTracker.showingAll")
        : t("productionTracker.onlyShowing", statusOf(t, filter).name),
      "info",
    );
  }

  function labelToolbarButton(): void {
    if (!toolbarButton) return;
    toolbarButton.label = `🏭 ${filter === null ? t("productionTracker.allLabel") : statusOf(t, filter).name}`;
    toolbarButton.tooltip = t("productionTracker.filterTooltip");
    page.__qvNotifyUIUpdate?.();
  }

  // Names are looked up on each drawing, so drawing again is enough for the zone and the cards;
  // the labels have to be set here.
  function translate(): void {
    labelToolbarButton();
    if (command) command.label = commandLabel();
    showAll();
  }

  function commandLabel(): string {
    return t("productionTracker.setCostCmdLabel", costPerGram);
  }

  async function askForCost(): Promise<void> {
    // Cancelling answers null, which ends below like an empty answer, with the old cost kept.
    const answer = window.prompt(t("productionTracker.costPrompt"), String(costPerGram)) ?? "";
    const cost = toCost(readTypedNumber(findNumber(answer))); // many people type "0,1"
    if (cost === null) return;
    costPerGram = cost;
    await api.storage.set("costPerGram", cost);
    if (command) command.label = commandLabel();
    api.ui.notify(t("productionTracker.costSetToast", cost), "success");
    showAsset(currentId());
  }
}

export function deactivate(): void {
  // The function that `activate` returns doesn't remove the zone, so a full end needs both.
  for (const id of ["pt-zone", "pt-style"]) document.getElementById(id)?.remove();
  console.log("[ProductionTracker] Deactivated");
}

/** The asset that was opened last in the detail panel. */
function currentId(): string | null {
  return page.__qvAppContext?.selectedModelId ?? null;
}

function toCost(value: unknown): number | null {
  const cost = Number(value ?? 0);
  return cost > 0 && Number.isFinite(cost) ? cost : null;
}
