import { byId, setHidden, setText } from "../shell/element.ts";
import { currentLanguage, onLanguageChanged, translate } from "../shell/i18n.ts";
import { readStoredJson, writeStoredJson } from "../shell/page-storage.ts";
import { estimateMaterialCost, estimatePrint, readAmount } from "./material-estimate.ts";

const STORAGE_KEY = "qz-material-pricing";
const LONGEST_STORED_TEXT = 32;

/** The prices as they were typed; each mode keeps its own. */
interface MaterialPricing {
  mode: "kg" | "spool";
  currency: string;
  kg: string;
  spool: string;
  net: string;
}

let volumeMm3: number | null = null;
let describeVolume = describeMesh;
let pricing: MaterialPricing | null = null;

/** Binds the controls of the Production tab. */
export function initPrintEstimate(): void {
  pricing = readPricing();
  input("est-price-mode").value = pricing.mode;
  input("est-currency").value = pricing.currency;
  input("est-net-grams").value = pricing.net;
  applyPriceMode();
  byId("est-price-mode")?.addEventListener("change", () => {
    applyPriceMode();
    savePricing();
  });
  byId("est-currency")?.addEventListener("change", savePricing);
  for (const id of ["est-price", "est-net-grams"]) byId(id)?.addEventListener("input", savePricing);
  byId("est-material")?.addEventListener("change", updatePrintEstimate);
  byId("est-infill")?.addEventListener("input", updatePrintEstimate);
  onLanguageChanged(updatePrintEstimate);
}

/** Shows what printing this volume takes; without one, there is nothing to estimate. `describe` is given it in cm³. */
export function showMaterialEstimate(volume: number | null, describe = describeMesh): void {
  volumeMm3 = readAmount(volume) || null;
  describeVolume = describe;
  setHidden("material-estimate-section", volumeMm3 === null);
  if (volumeMm3 === null) {
    setText("pso-weight", "");
    setText("pso-sub", "");
    return;
  }
  updatePrintEstimate();
}

function describeMesh(volume: string): string {
  return translate("viewer.meshVolume", volume);
}

function updatePrintEstimate(): void {
  const material = input("est-material").value;
  const estimate = estimatePrint(volumeMm3, material, input("est-infill").value);
  if (!estimate || !volumeMm3) return;
  const { infill, grams, seconds } = estimate;
  setText("vol-display", describeVolume((volumeMm3 / 1000).toFixed(1)));
  const weight = `≈ ${grams.toFixed(1)} g`;
  setText("est-result", weight);
  setText("est-sub", translate("viewer.estimateSummary", material, infill, durationText(seconds)));
  setText("pso-weight", weight);
  setText("pso-sub", translate("viewer.materialFillLabel", material, infill));
  setText("est-cost", costText(grams));
}

function durationText(seconds: number): string {
  if (seconds < 3600) return translate("viewer.minutesUnit", Math.round(seconds / 60));
  return translate("viewer.hoursUnit", (seconds / 3600).toFixed(1));
}

function costText(grams: number): string {
  const mode = input("est-price-mode").value;
  const netGrams = input("est-net-grams").value;
  const estimate = estimateMaterialCost(grams, mode, input("est-price").value, netGrams);
  if (!estimate) {
    const lacksWeight = mode === "spool" && !readAmount(netGrams);
    return translate(lacksWeight ? "estimate.enterWeight" : "estimate.enterPrice");
  }
  const money = new Intl.NumberFormat(currentLanguage(), {
    style: "currency",
    currency: input("est-currency").value,
    currencyDisplay: "code",
  });
  return translate("estimate.cost", money.format(estimate.cost), money.format(estimate.perKg));
}

/** The price field belongs to the chosen mode. */
function applyPriceMode(): void {
  const isSpool = input("est-price-mode").value === "spool";
  const label = byId("est-price-label");
  const key = isSpool ? "estimate.spoolPrice" : "estimate.kgPrice";
  if (label) {
    label.dataset.i18n = key;
    label.textContent = translate(key);
  }
  setHidden("est-net-field", !isSpool);
  input("est-price").value = pricing?.[isSpool ? "spool" : "kg"] ?? "";
}

function savePricing(): void {
  if (!pricing) return;
  const mode = input("est-price-mode").value === "spool" ? "spool" : "kg";
  pricing = {
    ...pricing,
    mode,
    currency: input("est-currency").value,
    net: input("est-net-grams").value,
    [mode]: input("est-price").value,
  };
  writeStoredJson(STORAGE_KEY, pricing);
  updatePrintEstimate();
}

function readPricing(): MaterialPricing {
  const stored = (readStoredJson(STORAGE_KEY) ?? {}) as Record<string, unknown>;
  const text = (value: unknown, missing: string) =>
    typeof value === "string" && value.length <= LONGEST_STORED_TEXT ? value : missing;
  const currencies = Array.from(byId<HTMLSelectElement>("est-currency")?.options ?? [], (option) => option.value);
  return {
    mode: stored.mode === "spool" ? "spool" : "kg",
    currency:
      currencies.find((currency) => currency === stored.currency) ?? (currentLanguage() === "zh" ? "CNY" : "USD"),
    kg: text(stored.kg, ""),
    spool: text(stored.spool, ""),
    net: text(stored.net, "1000"),
  };
}

function input(id: string): HTMLInputElement | HTMLSelectElement | { value: string } {
  return byId<HTMLInputElement | HTMLSelectElement>(id) ?? { value: "" };
}
