import { apiClient } from "../../shell/api.ts";
import type { AppContext } from "../../shell/app-context.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { reorderSiblings, siblingsOf } from "./project-tree.ts";

const PROJECT_ID = "application/x-project-id";
/** A project dropped on the middle half of another goes into it, in the quarters above and below beside it. */
const NEST_FROM = 0.25;
const NEST_TO = 0.75;

type Context = Pick<
  AppContext,
  "getCollections" | "getSelectedIds" | "deselect" | "fetchModels" | "importDroppedItems"
>;
type Dragged = "files" | "project" | "card";

/** What Alt and an arrow key do with a project: the sibling that it is dropped on, and whether it goes into that one. */
const KEY_DROPS: Readonly<Record<string, { step: 1 | -1; isNested: boolean }>> = {
  ArrowUp: { step: -1, isNested: false },
  ArrowDown: { step: 1, isNested: false },
  ArrowRight: { step: -1, isNested: true },
};

/** Lets cards, files and projects be dropped on the rows of the sidebar that can take them. */
export function bindSidebarDrops(app: Context): void {
  const projects = byId("sidebar-projects-list");
  const tags = byId("sidebar-tags-list");
  const trash = document.querySelector<HTMLElement>('#sidebar .sb-item[data-key="trash"]');
  if (projects) bindProjectDrops(projects, app);
  if (tags) {
    bindDrops(tags, {
      chooseMark: (dragged) => (dragged === "card" ? "drop" : null),
      onDrop: (event, row) => void tagCards(movedCards(event, app), row.dataset.key!.slice("tag:".length), app),
    });
  }
  if (trash) {
    bindDrops(trash, {
      chooseMark: (dragged) => (dragged === "card" ? "drop" : null),
      onDrop: (event) => void trashCards(movedCards(event, app), app),
    });
  }
  refuseFiles(byId("sb-tags-group"));
}

function bindProjectDrops(list: HTMLElement, app: Context): void {
  list.addEventListener("dragstart", (event) => {
    const row = rowOf(event);
    if (!row || !event.dataTransfer) return;
    event.dataTransfer.setData(PROJECT_ID, row.dataset.key!);
    event.dataTransfer.effectAllowed = "move";
  });
  bindDrops(list, {
    chooseMark: (dragged, event, row) => (dragged === "project" && isOverMiddle(event, row) ? "nest" : "drop"),
    onDrop(event, row, dragged) {
      const project = app.getCollections().find(({ id }) => id === row.dataset.key);
      if (!project || !event.dataTransfer) return;
      if (dragged === "files") void importInto(event.dataTransfer, project, app);
      else if (dragged === "card") void moveCards(movedCards(event, app), project, app);
      else void dropProject(event.dataTransfer.getData(PROJECT_ID), project, isOverMiddle(event, row), app);
    },
  });
  list.addEventListener("keydown", (event) => void dropByKey(event, list, app));
}

async function dropByKey(event: KeyboardEvent, list: HTMLElement, app: Context): Promise<void> {
  const id = rowOf(event)?.dataset.key;
  const drop = event.altKey ? KEY_DROPS[event.key] : undefined;
  if (!id || !drop) return;
  event.preventDefault();
  const siblings = siblingsOf(app.getCollections(), id);
  const target = siblings[siblings.findIndex((sibling) => sibling.id === id) + drop.step];
  if (!target) return;
  await dropProject(id, target, drop.isNested, app);
  // Below a folded project it is out of sight.
  if (document.activeElement !== document.body) return;
  list.querySelector<HTMLElement>(`[data-key="${CSS.escape(target.id)}"]`)?.focus();
}

// ---------- what a drop does ----------

interface Project {
  id: string;
  name: string;
}

async function importInto(dropped: DataTransfer, { id, name }: Project, app: Context): Promise<void> {
  try {
    await app.importDroppedItems(dropped, { id, name });
  } catch (error) {
    showToast(errorMessage(error), "error");
  }
}

async function moveCards(ids: string[], project: Project, app: Context): Promise<void> {
  await changeCards({ ids, action: "move", collectionId: project.id }, app);
  showToast(translate("sidebar.movedIntoToast", project.name, ids.length));
}

async function tagCards(ids: string[], tag: string, app: Context): Promise<void> {
  await changeCards({ ids, action: "edit", addTags: [tag] }, app);
  showToast(translate("sidebar.taggedToast", tag, ids.length));
}

async function trashCards(ids: string[], app: Context): Promise<void> {
  await changeCards({ ids, action: "delete" }, app);
  showToast(translate("sidebar.movedToTrashToast", ids.length));
}

async function changeCards(change: { ids: string[]; action: string } & Record<string, unknown>, app: Context) {
  const selected = [...app.getSelectedIds()];
  await apiClient.post("/api/batch", change);
  app.deselect(selected);
  await app.fetchModels();
}

async function dropProject(draggedId: string, target: Project, isNested: boolean, app: Context): Promise<void> {
  if (!draggedId || draggedId === target.id) return;
  if (isNested) {
    await nestProject(draggedId, target, app);
    return;
  }
  const ids = reorderSiblings(app.getCollections(), draggedId, target.id);
  if (!ids) return;
  await apiClient.post("/api/collections/reorder", { ids });
  await app.fetchModels();
}

async function nestProject(id: string, parent: Project, app: Context): Promise<void> {
  try {
    await apiClient.patch(`/api/collections/${encodeURIComponent(id)}`, { parentId: parent.id });
    await app.fetchModels();
    showToast(translate("sidebar.nestedToast", parent.name));
  } catch (error) {
    showToast(errorMessage(error) || translate("sidebar.nestFailedToast"), "error");
  }
}

/** A card that belongs to the selection takes all of it along. */
function movedCards({ dataTransfer }: DragEvent, { getSelectedIds }: Context): string[] {
  const id = dataTransfer?.getData("text/plain") ?? "";
  return getSelectedIds().has(id) ? [...getSelectedIds()] : [id];
}

// ---------- following a drag ----------

function bindDrops(
  area: HTMLElement,
  options: {
    /** The class that a row shows while this hangs over it; null when it can't take it. */
    chooseMark: (dragged: Dragged, event: DragEvent, row: HTMLElement) => "drop" | "nest" | null;
    onDrop: (event: DragEvent, row: HTMLElement, dragged: Dragged) => void;
  },
): void {
  area.addEventListener("dragover", (event) => {
    const row = rowOf(event);
    const dragged = draggedKind(event);
    const mark = row && dragged && options.chooseMark(dragged, event, row);
    if (!row || !mark) return;
    event.preventDefault();
    event.dataTransfer!.dropEffect = dragged === "files" ? "copy" : "move";
    clearMarks(row);
    row.classList.add(mark);
  });
  area.addEventListener("dragleave", (event) => {
    const row = rowOf(event);
    if (row && !row.contains(event.relatedTarget as Node | null)) clearMarks(row);
  });
  area.addEventListener("drop", (event) => {
    const row = rowOf(event);
    const dragged = draggedKind(event);
    if (!row || !dragged || !options.chooseMark(dragged, event, row)) return;
    event.preventDefault();
    clearMarks(row);
    options.onDrop(event, row, dragged);
  });
}

/** Files belong to no tag: the group says so while they hang over it, and again when they are dropped. */
function refuseFiles(group: HTMLElement | null): void {
  group?.addEventListener("dragover", (event) => {
    if (draggedKind(event) !== "files") return;
    event.preventDefault(); // else the browser would open them
    group.classList.add("refuse");
  });
  group?.addEventListener("dragleave", (event) => {
    if (!group.contains(event.relatedTarget as Node | null)) group.classList.remove("refuse");
  });
  group?.addEventListener("drop", (event) => {
    if (draggedKind(event) !== "files") return;
    event.preventDefault();
    group.classList.remove("refuse");
    showToast(translate("sidebar.tagImportRejected"), "warning");
  });
}

function draggedKind({ dataTransfer, target }: DragEvent): Dragged | null {
  const types = dataTransfer?.types ?? [];
  if (types.includes("Files")) return "files";
  if (types.includes(PROJECT_ID)) return "project";
  return (target as Element).closest(".dragging-card") ? "card" : null; // any other text means nothing here
}

function isOverMiddle({ clientY }: DragEvent, row: HTMLElement): boolean {
  const { top, height } = row.getBoundingClientRect();
  const share = (clientY - top) / height;
  return share > NEST_FROM && share < NEST_TO;
}

function rowOf({ target }: Event): HTMLElement | null {
  return (target as Element).closest<HTMLElement>(".sb-item[data-key]");
}

function clearMarks(row: HTMLElement): void {
  row.classList.remove("drop", "nest");
}
