/*
 * Shows a hint while files are dragged over the main content, and hands them to the import when
 * they are dropped there. Drag events on the content move a depth counter that decides when the
 * hint goes; listeners on the window clear both when the drag ends in another way. The hint and
 * the drop each ask anew which project is in view, through the app that installDropOverlay keeps.
 */
import type { AppContext } from "../shell/app-context.ts";
import { byId } from "../shell/element.ts";
import { reportFailure } from "../shell/failure-reason.ts";
import { translate } from "../shell/i18n.ts";
import { applyIcons } from "../shell/icons.ts";
import { holdsFolder, importDroppedItems, type TargetProject } from "./dropped-items.ts";

let app: Pick<AppContext, "getActiveView" | "getCollections">;

/** Turns the library into a target for files, which says where they will go. */
export function installDropOverlay(given: typeof app): void {
  app = given;
  const content = byId("main-content");
  if (!content) return;
  let depth = 0; // of the elements below the pointer that the drag has entered
  const hide = () => {
    depth = 0;
    byId("drop-overlay")?.classList.remove("active");
  };

  // Entering a child fires its dragenter before the parent's dragleave, so the depth goes 1, 2, 1
  // and the hint stays; only at 0 has the pointer left the content.
  content.addEventListener("dragenter", (event) => {
    if (!carriesFiles(event)) return;
    depth += 1;
    showHint(holdsFolder(event.dataTransfer));
  });
  content.addEventListener("dragleave", (event) => {
    if (!carriesFiles(event)) return;
    depth = Math.max(0, depth - 1);
    if (depth === 0) hide();
  });
  // A browser refuses the drop, and fires no drop event, unless dragover is cancelled.
  content.addEventListener("dragover", (event) => {
    if (carriesFiles(event)) event.preventDefault();
  });
  content.addEventListener("drop", (event) => {
    if (!carriesFiles(event)) return;
    event.preventDefault();
    importDroppedItems(event.dataTransfer!, dropTargetCollection()).catch(reportFailure);
  });

  // Capturing on the window runs this before handlers further down, so none of them can stop it. A
  // drop brings no dragleave, and a depth left over would keep the next hint from going away.
  window.addEventListener("drop", hide, true);
  window.addEventListener("dragend", hide, true);
  window.addEventListener("blur", hide);
  window.addEventListener("keydown", ({ key }) => key === "Escape" && hide());
  keepPageFromFiles();
}

/** Beside a place that takes them, dropped files would be opened by the browser, in the place of the page. */
function keepPageFromFiles(): void {
  window.addEventListener("dragover", (event) => {
    // This runs in the bubble phase, after the content and the upload pane. What they have
    // accepted is already cancelled and must not get the "none" effect.
    if (event.defaultPrevented || !carriesFiles(event)) return;
    event.preventDefault();
    event.dataTransfer!.dropEffect = "none";
  });
  window.addEventListener("drop", (event) => {
    if (carriesFiles(event)) event.preventDefault();
  });
}

/** The project that the library shows takes what is dropped on it. */
function dropTargetCollection(): TargetProject | null {
  const { type, id } = app.getActiveView();
  if (type !== "project" || !id) return null;
  const project = app.getCollections().find((collection) => collection.id === id);
  // A project that isn't in the list is still the target by its id; just its name becomes a
  // general one.
  return { id, name: project?.name ?? translate("importUi.currentCollection") };
}

function showHint(isFolder: boolean): void {
  const overlay = byId("drop-overlay");
  const sign = byId("drop-overlay-icon");
  const text = byId("drop-overlay-text");
  if (!overlay || !sign || !text) return;
  const name = isFolder ? "folder-open" : "download";
  // Dragenter comes again for every element entered, so the icon is drawn anew only when it
  // changes.
  if (sign.dataset.icon !== name) {
    sign.dataset.icon = name;
    applyIcons(overlay);
  }
  text.textContent = describeDrop(isFolder, dropTargetCollection());
  overlay.classList.add("active");
}

function describeDrop(isFolder: boolean, target: TargetProject | null): string {
  if (!target) return translate(isFolder ? "importUi.dropHintFolder" : "importUi.dropHintFiles");
  return translate(
    isFolder ? "importUi.dropHintFolderToCollection" : "importUi.dropHintFilesToCollection",
    target.name,
  );
}

function carriesFiles({ dataTransfer }: DragEvent): boolean {
  return dataTransfer?.types.includes("Files") ?? false;
}
