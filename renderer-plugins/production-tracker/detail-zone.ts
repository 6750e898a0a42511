/*
 * Draws the production of one asset and saves what the user changes there: a state by a click, a
 * price by typing. `renderDetail` waits for the stored price and then fills elements that are made
 * once and reused for the next asset. Since answers can come late, `wantedId` decides whether a
 * drawing may go on, and `shownId` decides which asset a click or a keystroke belongs to. A typed
 * price is held in `typed` until it is written, which happens after a pause, on going to another
 * asset, or on `stop`.
 */
import { el } from "../shared/element.ts";
import { gramsOf, profitOf } from "./material-estimate.ts";
import type { ProductionRecord, ProductionRecords } from "./production-records.ts";
import { statuses, statusOf, UNTRIED } from "./production-states.ts";
import type { TrackerApi } from "./tracker-api.ts";

interface DetailZoneOptions {
  api: TrackerApi;
  records: ProductionRecords;
  costPerGram: () => number;
  onStatusChanged: () => void;
}

const TYPING_PAUSE_MS = 400;

/** The production of the asset in the detail panel: its state, what it costs, and what it brings. */
export function createDetailZone({ api, records, costPerGram, onStatusChanged }: DetailZoneOptions) {
  const { t } = api.i18n;
  const heading = el("h3", { className: "sec-label" });
  const chips = statuses(t).map(({ value, color }) => {
    const chip = el("button", { type: "button", className: "pt-chip", onclick: () => toggleStatus(value) });
    chip.style.setProperty("--pt-color", color);
    return { value, chip };
  });
  const material = el("span", { className: "num" });
  const priceLabel = el("span");
  const priceField = el("input", {
    id: "pt-price",
    className: "field",
    type: "number",
    min: "0",
    step: "0.5",
    placeholder: "0",
    oninput: notePrice,
  });
  const profit = el("span", { className: "num" });
  const parts = [
    heading,
    el("div", { className: "pt-chips" }, ...chips.map(({ chip }) => chip)),
    el("div", { className: "pt-row" }, material, el("label", {}, priceLabel, priceField), profit),
  ];

  /** The asset that was asked for last. What is read for another one comes too late. */
  let wantedId: string | null = null;
  /** The asset whose values stand in the zone. */
  let shownId: string | null = null;
  // The price that storage may not hold yet, bound to its asset, because the field itself passes
  // on to the next one.
  let typed: { id: string; price: number } | null = null;
  let typingPause: ReturnType<typeof setTimeout> | undefined;
  return { renderDetail, stop };

  async function renderDetail(id: string | null | undefined): Promise<void> {
    const zone = findZone();
    if (!id || !zone) return;
    wantedId = id;
    if (shownId !== id) clear(zone); // until its values are here, a click would change the asset before it
    if (!records.get(id)) return;
    const price = await readPrice(id);
    // Looked up again, because the record may have been replaced by a newer one while the price
    // was read.
    const record = records.get(id);
    if (wantedId !== id || !record) return;
    // A price that isn't stored yet wins over the stored one, which would put the old number back.
    show(id, record, typed?.id === id ? typed.price : price);
    if (!zone.hasChildNodes()) zone.append(...parts);
  }

  function clear(zone: HTMLElement): void {
    // The old asset's price is sent off first. With `shownId` null, neither a click nor a
    // keystroke can change an asset until `show` sets it again.
    void savePrice();
    zone.replaceChildren();
    shownId = null;
  }

  function show(id: string, record: ProductionRecord, price: number): void {
    heading.textContent = t("productionTracker.label");
    for (const { value, chip } of chips) {
      const isCurrent = value === record.status;
      chip.textContent = statusOf(t, value).name;
      chip.classList.toggle("on", isCurrent);
      chip.setAttribute("aria-pressed", String(isCurrent));
    }
    // For example, 100 cm³ weigh 100 × 0.405 × 1.24 = 50.22 g, shown as 50, and cost 3.5 at 0.07
    // per gram.
    const grams = gramsOf(record.volumeCm3);
    material.textContent = grams
      ? t("productionTracker.materialCost", grams.toFixed(0), (grams * costPerGram()).toFixed(1))
      : t("productionTracker.noVolumeAnalyzed");
    priceLabel.textContent = t("productionTracker.priceLabel");
    // The asset can change under the user's hands, and what they type there stays.
    if (shownId !== id || document.activeElement !== priceField) priceField.value = price ? String(price) : "";
    shownId = id;
    showProfit(record, price);
  }

  function showProfit({ volumeCm3 }: ProductionRecord, price: number): void {
    const grams = gramsOf(volumeCm3);
    const amount = profitOf(price, grams && grams * costPerGram());
    profit.textContent = amount === null ? "" : `${t("productionTracker.profitLabel")}¥${amount.toFixed(1)}`;
    profit.classList.toggle("pt-profit-pos", amount !== null && amount >= 0);
    profit.classList.toggle("pt-profit-neg", amount !== null && amount < 0);
  }

  /** A click on the current state takes it back. */
  async function toggleStatus(value: number): Promise<void> {
    // Held for the whole change, because another asset may be shown before the server answers.
    const id = shownId;
    const record = id && records.get(id);
    if (!record) return;
    const status = record.status === value ? UNTRIED : value;
    try {
      await api.models.update(id, { status });
    } catch (error) {
      api.ui.notify(t("productionTracker.statusSaveFailedPrefix") + (error as Error).message, "error");
      return;
    }
    // This waits for the server's consent, so a refusal leaves the record, the chips and the card
    // as they were.
    records.setStatus(id, status);
    api.ui.notify(t("productionTracker.statusChangedToast", statusOf(t, status).name), "success");
    if (shownId === id) void renderDetail(id);
    onStatusChanged();
  }

  async function readPrice(id: string): Promise<number> {
    return toPrice(await api.storage.get(priceKey(id)).catch(() => undefined));
  }

  function notePrice(): void {
    if (!shownId) return;
    typed = { id: shownId, price: toPrice(priceField.value) };
    clearTimeout(typingPause);
    typingPause = setTimeout(savePrice, TYPING_PAUSE_MS);
  }

  async function savePrice(): Promise<void> {
    clearTimeout(typingPause);
    const saved = typed;
    if (!saved) return;
    const record = records.get(saved.id);
    if (record && shownId === saved.id) showProfit(record, saved.price);
    await api.storage.set(priceKey(saved.id), saved.price).catch(() => {}); // the next price that is typed goes there again
    // A price typed during the write is another object, and it stays for a write of its own.
    if (typed === saved) typed = null;
  }

  async function stop(): Promise<void> {
    // A drawing that still waits for its price then finds that its id isn't wanted any more, and
    // ends without filling the zone.
    wantedId = null;
    await savePrice();
  }
}

function findZone(): HTMLElement | null {
  const place = document.getElementById("mod-3d-zone");
  const zone = document.getElementById("pt-zone");
  if (zone || !place) return zone;
  const created = el("section", { id: "pt-zone" });
  created.dataset.repeated = "false"; // the second half of a double click doesn't take a state back
  place.prepend(created);
  return created;
}

const priceKey = (assetId: string) => `price:${assetId}`;

function toPrice(value: unknown): number {
  // Missing, empty, negative and non-numeric values all become 0, which `show` turns into an empty
  // field.
  const price = Number(value ?? 0);
  return price > 0 && Number.isFinite(price) ? price : 0;
}
