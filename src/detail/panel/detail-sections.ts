import type { AppContext } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { setHidden } from "../../shell/element.ts";
import { onLanguageChanged } from "../../shell/i18n.ts";
import { createLateAnswerGuard } from "../../shell/late-answers.ts";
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
import { readAsset } from "../read-asset.ts";
import { detailApp, findDetailAsset, onFileAdded, refreshGuests, updateAssetRecord } from "../shown-asset.ts";
import { bindSourceHealth, renderSourceHealth } from "../source/source-health.ts";
import { renderDetailHeader, renderFileActions } from "./detail-header.ts";

/** The files of the asset as they were last drawn. */
let shownFiles: string | undefined;
const readings = createLateAnswerGuard();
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
  libraryStore.on("models:changed", () => {
    readings.forget();
    withShownAsset(refreshAsset);
    void readUnlistedAsset();
  });
}

/** Fills everything below and above the viewer with an asset. */
export function renderDetailSections(asset: Asset): void {
  renderFacts(asset);
  void loadVersionList(asset.id);
  renderFileLists(asset);
  renderRatingStars(asset);
  renderTagEditor(asset);
  renderCollectionSelect(asset);
  renderSourceHealth(asset);
  renderNotes(asset);
  setHidden("detail-inbox-section", asset.inbox_status !== "inbox");
}

/** Another window, the assistant or a change of many assets may have changed the one that is shown. */
function refreshAsset(asset: Asset): void {
  renderDetailHeader(asset);
  if (listFiles(asset) !== shownFiles) renderFileLists(asset);
  renderFacts(asset);
  refreshRating(asset);
  refreshTags(asset);
  refreshCollectionSelect(asset);
  refreshNotes(asset);
  refreshGuests(asset);
}

function renderFileLists(asset: Asset): void {
  shownFiles = listFiles(asset);
  renderModelFileStrip(asset, detailModuleKind(asset) === "3d_model");
  renderGallery(asset);
  renderFiles(asset);
}

/** What tells one list of files from another: a new version of a file has a name of its own in the library. */
function listFiles({ files }: Asset): string {
  return JSON.stringify(files?.map(({ name, localName, downloaded }) => [name, localName, downloaded]));
}

/** What the list leaves out gets no news from it, such as an asset whose change has taken it out of the filter. */
async function readUnlistedAsset(): Promise<void> {
  const id = detailApp.getCurrentModelId();
  if (!id || detailApp.getModels().some((asset) => asset.id === id)) return;
  const counts = readings.ask();
  const news = await readAsset(id).catch(() => null); // it may have been deleted: then it stays as it was
  const shown = findDetailAsset(id);
  if (!news || !shown || !counts() || detailApp.getCurrentModelId() !== id) return;
  if ((news.version ?? 0) > (shown.version ?? 0)) refreshAsset(updateAssetRecord(shown, news));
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
