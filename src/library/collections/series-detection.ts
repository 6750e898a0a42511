import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { Collection } from "../../shell/assets/library-records.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId, el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { createLateAnswerGuard } from "../../shell/late-answers.ts";

const PROJECT_COLOR = "#f59e0b";

/** Assets whose names differ by little more than a number. */
interface Series {
  seriesName: string;
  models: { id: string; name: string; collectionId: string | null }[];
}

let app: Pick<AppContext, "fetchModels"> = standBy;
const answers = createLateAnswerGuard();

export function bindSeriesPanel(given: typeof app): void {
  app = given;
  byId("series-detect-panel-close")?.addEventListener("click", () => {
    byId("series-detect-panel")!.hidden = true;
  });
}

/** Looks for series in the library and offers to make a project of each. */
export async function runSeriesDetect(): Promise<void> {
  const panel = byId("series-detect-panel");
  const area = byId("series-detect-results");
  if (!panel || !area) return;
  panel.hidden = false;
  area.replaceChildren(el("p", { className: "hint" }, translate("smartFolders.detecting")));
  const counts = answers.ask();
  try {
    const { series = [] } = await apiClient.get<{ series?: Series[] }>("/api/series-detect");
    if (counts()) area.replaceChildren(...seriesCards(series.filter(hasSeveralNames)));
  } catch (error) {
    if (!counts()) return;
    area.replaceChildren(
      el("p", { className: "tone-danger" }, translate("smartFolders.errorPrefix") + errorMessage(error)),
    );
  }
}

declare global {
  interface Window {
    runSeriesDetect?: typeof runSeriesDetect;
  }
}
window.runSeriesDetect = runSeriesDetect;

/** Assets of one and the same name are duplicates, not a series. */
function hasSeveralNames({ models }: Series): boolean {
  return new Set(models.map(({ name }) => name.trim().toLowerCase())).size > 1;
}

function seriesCards(series: readonly Series[]): HTMLElement[] {
  if (series.length > 0) return series.map(seriesCard);
  return [el("p", { className: "hint" }, translate("smartFolders.noSeriesDetected"))];
}

function seriesCard({ seriesName, models }: Series): HTMLElement {
  const collectionId = models[0]?.collectionId;
  const isInOneProject = Boolean(collectionId) && models.every((model) => model.collectionId === collectionId);
  const names = models.map(({ name }) => name).join(" · ");
  return el(
    "div",
    { className: "series" },
    el(
      "p",
      { className: "title" },
      icon("paperclip", 14),
      ` ${seriesName} ${translate("smartFolders.seriesCount", models.length)}`,
    ),
    el("p", { className: "hint" }, names),
    isInOneProject
      ? el("p", { className: "tone-ok" }, translate("smartFolders.alreadyInSameCollection"))
      : createProjectButton({ seriesName, models }),
  );
}

function createProjectButton({ seriesName, models }: Series): HTMLElement {
  const button = el(
    "button",
    { type: "button", className: "btn btn-small" },
    translate("smartFolders.createCollectionBtn"),
  );
  button.addEventListener("click", async () => {
    button.disabled = true; // a second click would make a second project
    try {
      const project = { name: seriesName, color: PROJECT_COLOR };
      const { id: collectionId } = await apiClient.post<Collection>("/api/collections", project);
      await apiClient.post("/api/batch", { action: "move", ids: models.map(({ id }) => id), collectionId });
    } catch (error) {
      button.disabled = false;
      throw error;
    }
    button.textContent = translate("smartFolders.createdBtn");
    await app.fetchModels();
  });
  return button;
}
