import { apiClient } from "../../shell/api.ts";
import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import { createMessageLine } from "../plugins/message-line.ts";

interface EmbeddingSettings {
  embeddingEndpoint?: string;
  embeddingModel?: string;
  embeddingDimensions?: number;
}

const SHOWN_FOR_MS = 3000;
const USUAL_DIMENSIONS = 768;
const MAX_DIMENSIONS = 65_536;

const say = createMessageLine("embed-config-msg");

/** Binds the form that names the model by which the search finds things of like meaning. */
export function initEmbeddingSettings(): void {
  const save = byId<HTMLButtonElement>("save-embed-config-btn");
  save?.addEventListener("click", () => void saveEmbeddingSettings(save));
}

export function showEmbeddingSettings(stored: EmbeddingSettings): void {
  const { embeddingEndpoint, embeddingModel, embeddingDimensions } = stored;
  if (embeddingEndpoint) field("endpoint").value = embeddingEndpoint;
  if (embeddingModel) field("model").value = embeddingModel;
  if (embeddingDimensions) field("dims").value = String(embeddingDimensions);
}

async function saveEmbeddingSettings(button: HTMLButtonElement): Promise<void> {
  const endpoint = field("endpoint").value.trim();
  const model = field("model").value.trim();
  const dimensions = Number.parseInt(field("dims").value, 10) || USUAL_DIMENSIONS;
  if (dimensions < 1 || dimensions > MAX_DIMENSIONS) {
    say(translate("aiConfig.dimsMustBeBetween"), "danger");
    return;
  }
  await disableDuring(button, async () => {
    try {
      // Assets are embedded by the one record, questions by the other: they must name the same model.
      await apiClient.post("/api/embed/config", {
        dimensions,
        ...(endpoint && { modelUrl: endpoint }),
        ...(model && { modelName: model }),
      });
      await apiClient.post("/api/settings", {
        embeddingDimensions: dimensions,
        ...(endpoint && { embeddingEndpoint: endpoint }),
        ...(model && { embeddingModel: model }),
      });
      say(translate("autonomySettings.savedMsg"), "ok", SHOWN_FOR_MS);
    } catch {
      say(translate("settings.saveFailed"), "danger", SHOWN_FOR_MS);
    }
  });
}

function field(name: "endpoint" | "model" | "dims"): HTMLInputElement {
  return byId<HTMLInputElement>(`embed-${name}-input`)!;
}
