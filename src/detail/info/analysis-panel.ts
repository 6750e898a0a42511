import { describeIssues } from "../../library/model-findings.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { currentLocale } from "../../shell/date-texts.ts";
import { byId, el, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";

/** What the server says of a model's geometry. */
export interface AnalysisResult extends Pick<Asset, "dimensions" | "volumeCm3" | "triangles" | "health"> {
  valid?: boolean;
  msg?: string;
  error?: string;
}

const SPACES = "\u00a0\u00a0\u00a0";

export function renderAnalysisPanel({ dimensions, volumeCm3, triangles, health }: AnalysisResult): void {
  const section = byId("file-info-section");
  if (!section || !dimensions) return;
  const [x, y, z] = [dimensions.x, dimensions.y, dimensions.z].map(rounded);
  const triangleCount = triangles ? triangles.toLocaleString(currentLocale()) : "—";
  byId("file-info-content")?.replaceChildren(
    el("p", {}, [`X: ${x} mm`, `Y: ${y} mm`, `Z: ${z} mm`].join(SPACES)),
    el(
      "p",
      {},
      `${translate("modelActions.volumeLabel")}: ${rounded(volumeCm3)} cm³${SPACES}`,
      `${translate("modelActions.trianglesLabel")}: ${triangleCount}`,
    ),
    el("p", {}, `${translate("modelActions.healthLabel")}: `, describeHealth(health)),
  );
  section.hidden = false;
}

export function hideAnalysisPanel(): void {
  setHidden("file-info-section", true);
}

/** To one decimal, as much as a print shows. */
function rounded(value: number | null | undefined): string {
  return typeof value === "number" ? String(Math.round(value * 10) / 10) : "—";
}

function describeHealth(health: Asset["health"]): HTMLElement {
  const issues = describeIssues(health);
  if (!issues) return el("span", { style: "color: var(--ok)" }, translate("modelActions.noIssues"));
  const colour = health?.status === "error" ? "var(--danger)" : "var(--warn)";
  return el("span", { style: `color: ${colour}` }, icon("triangle-alert", 14), " ", issues);
}
