import type { AppContext } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { setHidden } from "../../shell/element.ts";
import { onLanguageChanged } from "../../shell/i18n.ts";
import { libraryStore } from "../../shell/store.ts";
import { detailModuleKind } from "../asset-kind.ts";
import { renderFiles } from "../files/detail-files.ts";
import { renderGallery } from "../files/detail-gallery.ts";
import { loadVersionList } from "../files/file-list-versions.ts";
import { renderModelFileStrip } from "../files/model-file-strip.ts";
import { hideAnalysisPanel, renderAnalysisPanel } from "../info/analysis-panel.ts";
import { renderAssetMeta, renderAssetTypeBadge, renderAssetTypeSection } from "../info/asset-info.ts";
import { bindAssetNotes, refreshNotes, renderNotes, saveNotesNow } from "../info/asset-notes.ts";
import { bindCollectionSelect, refreshCollectionSelect, renderCollectionSelect } from "../info/collection-select.ts";
import { bindRating, refreshRating, renderRatingStars } from "../info/rating.ts";
import { bindTagEditor, refreshTags, renderTagEditor } from "../info/tag-editor.ts";
import { detailApp, findDetailAsset, onFileAdded } from "../shown-asset.ts";
import { bindSourceHealth, renderSourceHealth } from "../source/source-health.ts";
import { renderDetailHeader, renderFileActions } from "./detail-header.ts";

onFileAdded(renderFacts);

export function bindDetailSections(app: Pick<AppContext, "getCollections" | "renderLibrary" | "renderSidebar">): void {
  bindRating(app);
  bindTagEditor(app);
  bindAssetNotes();
  bindCollectionSelect(app);
  bindSourceHealth(app);
  onLanguageChanged(() => {
    saveNotesNow();
    withShownAsset(renderDetailSections);
  });
  libraryStore.on("models:changed", () => withShownAsset(refreshAsset));
}

/** Fills everything below and above the viewer with an asset. */
export function renderDetailSections(asset: Asset): void {
  renderFacts(asset);
  void loadVersionList(asset.id);
  renderModelFileStrip(asset, detailModuleKind(asset) === "3d_model");
  renderGallery(asset);
  renderRatingStars(asset);
  renderTagEditor(asset);
  renderFiles(asset);
  renderCollectionSelect(asset);
  renderSourceHealth(asset);
  renderNotes(asset);
  setHidden("detail-inbox-section", asset.inbox_status !== "inbox");
}

/** Another window, the assistant or a change of many assets may have changed the one that is shown. */
function refreshAsset(asset: Asset): void {
  renderDetailHeader(asset);
  renderFacts(asset);
  refreshRating(asset);
  refreshTags(asset);
  refreshCollectionSelect(asset);
  refreshNotes(asset);
}

/** What the server finds out about an asset, which may go on while it is shown. */
function renderFacts(asset: Asset): void {
  renderFileActions(asset);
  if (asset.dimensions) renderAnalysisPanel(asset);
  else hideAnalysisPanel();
  renderAssetTypeBadge(asset);
  renderAssetMeta(asset);
  renderAssetTypeSection(asset);
}

function withShownAsset(draw: (asset: Asset) => void): void {
  const asset = findDetailAsset(detailApp.getCurrentModelId());
  if (asset) draw(asset);
}
