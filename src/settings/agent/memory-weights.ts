import { apiClient } from "../../shell/api.ts";
import { el } from "../../shell/element.ts";
import { failureReason } from "../../shell/failure-reason.ts";
import { type TextKey, translate } from "../../shell/i18n.ts";
import { readStoredJson, writeStoredJson } from "../../shell/page-storage.ts";
import { type AutonomySetting, POLICY_SETTINGS } from "./autonomy-rules.ts";

type WeightName = "cosine" | "recency" | "importance";

const WEIGHTS: readonly { name: WeightName; label: TextKey; usual: number }[] = [
  { name: "cosine", label: "autonomySettings.weightCosine", usual: 0.6 },
  { name: "recency", label: "autonomySettings.weightRecency", usual: 0.3 },
  { name: "importance", label: "autonomySettings.weightImportance", usual: 0.1 },
];
const STORAGE_KEY = "qb_memory_weights";
const PATTERN = "__memory_weights__";
const TOLERANCE = 0.01;

/** The section in which the user says what counts when the assistant remembers. */
export function createMemoryWeights() {
  const sliders = WEIGHTS.map(({ name, label, usual }) => {
    const input = el("input", { type: "range", min: "0", max: "1", step: "0.05", defaultValue: String(usual) });
    const value = el("output", { className: "num" });
    input.addEventListener("input", updateWeightSum);
    const row = el("label", { className: "weight-row" }, el("span", {}, translate(label)), input, value);
    return { name, input, value, row };
  });
  const sumLine = el("p", { className: "num" });
  const save = el(
    "button",
    { type: "button", className: "btn btn-primary" },
    translate("autonomySettings.saveWeightsBtn"),
  );
  const message = el("p", { role: "status" });
  save.addEventListener("click", () => void saveMemoryWeights());
  const root = el(
    "section",
    {},
    el("h3", { className: "title" }, translate("autonomySettings.memoryWeightTitle")),
    el("p", { className: "hint" }, translate("autonomySettings.memoryWeightDesc")),
    ...sliders.map(({ row }) => row),
    sumLine,
    el("div", { className: "row" }, save, message),
  );
  updateWeightSum();
  return { root, restoreMemoryWeights };

  function restoreMemoryWeights(): void {
    const stored = readStoredJson(STORAGE_KEY) as Partial<Record<WeightName, number>> | null;
    for (const { name, input } of sliders) {
      const weight = stored?.[name];
      if (typeof weight === "number") input.value = String(weight);
    }
    updateWeightSum();
  }

  function updateWeightSum(): void {
    for (const { input, value } of sliders) value.textContent = Number(input.value).toFixed(2);
    sumLine.textContent = translate("autonomySettings.weightSum", sumOf().toFixed(2));
    sumLine.className = `num ${isWhole() ? "tone-ok" : "tone-danger"}`;
  }

  async function saveMemoryWeights(): Promise<void> {
    if (!isWhole()) {
      say(translate("autonomySettings.weightsMustSumMsg"), "danger");
      return;
    }
    const weights = Object.fromEntries(sliders.map(({ name, input }) => [name, Number(input.value)]));
    try {
      await storeWeights(`weights:${Object.values(weights).join(",")}`);
      writeStoredJson(STORAGE_KEY, weights);
      say(translate("autonomySettings.weightsSavedMsg"), "ok");
    } catch (error) {
      say(`${translate("autonomySettings.saveFailedPrefix")}${failureReason(error)}`, "danger");
    }
  }

  function say(text: string, tone: "ok" | "danger"): void {
    message.textContent = text;
    message.className = `tone-${tone}`;
  }

  function sumOf(): number {
    return sliders.reduce((sum, { input }) => sum + Number(input.value), 0);
  }

  function isWhole(): boolean {
    return Math.abs(sumOf() - 1) < TOLERANCE;
  }
}

/** The new record comes first: without any, the assistant would fall back to the usual weights. */
async function storeWeights(scope: string): Promise<void> {
  await apiClient.put(POLICY_SETTINGS, { tool_pattern: PATTERN, risk_level: "L0", auto_approve: 0, scope });
  const settings = await apiClient.get<AutonomySetting[]>(POLICY_SETTINGS);
  const outdated = settings.filter((setting) => setting.tool_pattern === PATTERN && setting.scope !== scope);
  for (const { id } of outdated) await apiClient.delete(`${POLICY_SETTINGS}/${encodeURIComponent(id)}`);
}
