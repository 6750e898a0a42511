import { apiClient } from "../../shell/api.ts";
import { needsPageCover } from "../covers/cover-need.ts";
import { autoCoverSize } from "../covers/cover-source.ts";
import { drawInSquare } from "../covers/picture-in-square.ts";
import { currentPreview } from "../current-preview.ts";
import { loadModelPreview, takeViewerPicture } from "./viewer.ts";
import { viewerApp } from "./viewer-app.ts";

/** The model has come to rest then, and whoever only passes by has gone on. */
const DELAY_MS = 400;

let timer: ReturnType<typeof setTimeout> | undefined;

/** Makes what the viewer shows the cover of an asset, unless the user has gone on to something else by then. */
export function captureViewerCover(assetId: string, url: string | null = currentPreview().url): void {
  const preview = currentPreview();
  clearTimeout(timer);
  const isStillShown = () =>
    currentPreview() === preview && preview.url === url && viewerApp.getCurrentModelId() === assetId;
  timer = setTimeout(() => {
    saveCover(assetId, isStillShown).catch(() => {}); // an asset can do without a cover
  }, DELAY_MS);
}

export function loadModelPreviewWithCover(url: string, assetId?: string | null): void {
  loadModelPreview(url, () => {
    if (assetId) captureViewerCover(assetId, url);
  });
}

async function saveCover(assetId: string, isStillShown: () => boolean): Promise<void> {
  if (!(await needsPageCover(assetId)) || !isStillShown()) return;
  const picture = takeViewerPicture();
  if (!picture) return; // a drawing or a slicer's picture is shown, and behind it there is nothing
  const coverDataUrl = drawInSquare(picture, autoCoverSize, { background: "#0a0c12", quality: 0.8 });
  await apiClient.patch(`/api/models/${assetId}/cover`, { coverDataUrl });
  await viewerApp.fetchModels();
}
