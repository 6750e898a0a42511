import type { Collection } from "../../shell/assets/library-records.ts";
import { moveTo } from "../listing/list-order.ts";

export interface ProjectRow {
  project: Collection;
  depth: number;
  hasChildren: boolean;
  isFolded: boolean;
}

/** Projects and smart views come in one list; a collection without a type is a project. */
export function isProject({ type }: Collection): boolean {
  return !type || type === "normal";
}

/** The rows of the project tree from top to bottom; a filter lists what it finds side by side instead. */
export function projectRows(
  collections: readonly Collection[],
  { filter, folded }: { filter: string; folded: Readonly<Record<string, boolean>> },
): ProjectRow[] {
  const projects = projectsOf(collections);
  if (filter) {
    const found = projects.filter(({ name }) => name.toLowerCase().includes(filter));
    return found.map((project) => ({ project, depth: 0, hasChildren: false, isFolded: false }));
  }
  return rowsBelow("", 0);

  function rowsBelow(parentId: string, depth: number): ProjectRow[] {
    return childrenOf(projects, parentId).flatMap((project) => {
      const hasChildren = childrenOf(projects, project.id).length > 0;
      const isFolded = folded[project.id] === true;
      const children = isFolded ? [] : rowsBelow(project.id, depth + 1);
      return [{ project, depth, hasChildren, isFolded }, ...children];
    });
  }
}

/** The new order of a project's siblings when it is dropped on one of them; null when the two have other parents. */
export function reorderSiblings(
  collections: readonly Collection[],
  draggedId: string,
  targetId: string,
): string[] | null {
  return moveTo(siblingsOf(collections, targetId), draggedId, targetId)?.map(({ id }) => id) ?? null;
}

/** The projects beside a project, itself among them. */
export function siblingsOf(collections: readonly Collection[], id: string): Collection[] {
  const projects = projectsOf(collections);
  return childrenOf(projects, projects.find((project) => project.id === id)?.parentId ?? "");
}

/** A deleted project leaves those that it held without a parent; they stand at the top from then on. */
function projectsOf(collections: readonly Collection[]): Collection[] {
  const projects = collections.filter(isProject);
  const ids = new Set(projects.map(({ id }) => id));
  return projects.map((project) => (ids.has(project.parentId ?? "") ? project : { ...project, parentId: null }));
}

function childrenOf(projects: readonly Collection[], parentId: string): Collection[] {
  return projects.filter((project) => (project.parentId ?? "") === parentId);
}
