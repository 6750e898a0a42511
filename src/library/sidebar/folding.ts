import { readStoredJson, writeStoredJson } from "../../shell/page-storage.ts";

type Flags = Record<string, boolean>;

const foldedGroups = storedFlags("qb_sb_collapsed");
/** By id; the browser remembers them. */
export const foldedProjects: Readonly<Flags> = storedFlags("qb_sb_project_collapsed");

/** Lets the head of every group in the sidebar fold it. */
export function bindSidebarGroups(): void {
  for (const head of document.querySelectorAll<HTMLElement>("[data-sbgroup]")) {
    const group = head.dataset.sbgroup;
    head.addEventListener("click", ({ target }) => {
      if (!group || (target as Element).closest(".icon-btn")) return; // the head also holds the group's add button
      toggle("qb_sb_collapsed", foldedGroups, group);
      applyCollapsedGroups();
    });
  }
}

export function applyCollapsedGroups(): void {
  for (const head of document.querySelectorAll<HTMLElement>("[data-sbgroup]")) {
    const isFolded = foldedGroups[head.dataset.sbgroup ?? ""] === true;
    head.parentElement?.classList.toggle("folded", isFolded);
    head.querySelector(".sb-fold")?.setAttribute("aria-expanded", String(!isFolded));
  }
}

export function toggleProject(id: string): void {
  toggle("qb_sb_project_collapsed", foldedProjects, id);
}

function toggle(storageKey: string, flags: Flags, name: string): void {
  flags[name] = !flags[name];
  writeStoredJson(storageKey, flags);
}

function storedFlags(storageKey: string): Flags {
  const stored = readStoredJson(storageKey);
  return stored && typeof stored === "object" && !Array.isArray(stored) ? { ...(stored as Flags) } : {};
}
