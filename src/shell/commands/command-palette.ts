import { byId, el } from "../element.ts";
import { translate } from "../i18n.ts";
import { icon } from "../icon-element.ts";
import { topLayer } from "../overlays/layers.ts";
import { createPageDialog } from "../overlays/page-dialog.ts";
import { pluginIcon } from "../plugin-icon.ts";
import { APP_COMMANDS_ID, type Command, findCommands, initAppCommands, runCommand } from "./command-registry.ts";
import { matchesShortcut } from "./shortcut-registry.ts";

const NOTHING_MARKED = -1;

interface CommandRow {
  command: Command;
  row: HTMLElement;
}

let dialog: ReturnType<typeof createPageDialog> | null = null;
/** In the order in which they stand there. */
let listed: CommandRow[] = [];
let marked = NOTHING_MARKED;

/** Binds the palette: a list of everything that can be done, searched by typing. */
export function initCommandPalette(): void {
  initAppCommands();
  const overlay = byId("cmd-overlay");
  if (!overlay) return;
  dialog = createPageDialog(overlay, { onClose: () => showCommands([]) });
  searchField()?.addEventListener("input", () => render(searchField()?.value ?? ""));
  searchField()?.addEventListener("keydown", useKey);
  byId("cmd-list")?.addEventListener("pointerdown", (event) => event.preventDefault()); // the field keeps the focus
  byId("cmd-list")?.addEventListener("click", ({ target }) => {
    run(listed.find(({ row }) => row.contains(target as Node))?.command);
  });
  document.addEventListener("keydown", togglePalette);
}

export function openCmdPalette(): void {
  const field = searchField();
  if (!field) return;
  field.value = "";
  render("");
  dialog?.open(field);
}

export function closeCmdPalette(): void {
  dialog?.close();
}

function togglePalette(event: KeyboardEvent): void {
  if (event.defaultPrevented || !matchesShortcut(event, "commandPalette")) return;
  const isOpen = dialog?.isOpen();
  const isBrowserShown = byId("browser-view")?.classList.contains("active");
  if (isBrowserShown || (!isOpen && topLayer())) return;
  event.preventDefault();
  if (event.repeat) return;
  if (isOpen) closeCmdPalette();
  else openCmdPalette();
}

function useKey(event: KeyboardEvent): void {
  if (event.isComposing || listed.length === 0) return;
  if (event.key === "ArrowDown") mark(Math.min(marked + 1, listed.length - 1));
  else if (event.key === "ArrowUp") mark(Math.max(marked - 1, 0));
  else if (event.key === "Enter") run((listed.length === 1 ? listed[0] : listed[marked])?.command);
  else return;
  event.preventDefault();
}

/** The palette closes first: it gives the focus back, and the command may want it elsewhere. */
function run(command: Command | undefined): void {
  if (!command) return;
  closeCmdPalette();
  void runCommand(command);
}

function render(text: string): void {
  const commands = findCommands(text);
  showCommands(commands);
  if (commands.length > 0) return;
  const message = text.trim() ? "commandPalette.noMatchingCommands" : "commandPalette.noRegisteredCommands";
  byId("cmd-list")?.append(
    el("div", { className: "menu-head", role: "option", "aria-disabled": true }, translate(message)),
  );
}

function showCommands(commands: readonly Command[]): void {
  const groups = groupByOwner(commands).map(([owner, members]) => ({ owner, rows: members.map(createRow) }));
  listed = groups.flatMap(({ rows }) => rows);
  for (const [index, { row }] of listed.entries()) row.id = `cmd-${index}`;
  byId("cmd-list")?.replaceChildren(...groups.map(({ owner, rows }) => createGroup(owner, rows)));
  mark(NOTHING_MARKED);
}

/** The commands of one plug-in stand together, whatever was entered between them. */
function groupByOwner(commands: readonly Command[]): [owner: string, members: Command[]][] {
  const groups = new Map<string, Command[]>();
  for (const command of commands) {
    const owner = command.pluginId || APP_COMMANDS_ID;
    groups.set(owner, [...(groups.get(owner) ?? []), command]);
  }
  return [...groups];
}

function createGroup(owner: string, rows: readonly CommandRow[]): HTMLElement {
  const isApp = owner === APP_COMMANDS_ID;
  const name = isApp ? translate("commandPalette.appCommands") : translate("commandPalette.pluginGroupLabel", owner);
  return el(
    "div",
    { role: "group", "aria-label": name },
    el("div", { className: "menu-head", "aria-hidden": true }, name),
    ...rows.map(({ row }) => row),
  );
}

function createRow(command: Command): CommandRow {
  const row = el(
    "div",
    { className: "menu-item", role: "option", "aria-selected": false },
    command.icon ? pluginIcon(String(command.icon)) : icon("zap"),
    el("span", { className: "cut" }, String(command.label)),
    command.keybind && el("kbd", {}, String(command.keybind)),
  );
  return { command, row };
}

function mark(index: number): void {
  marked = index;
  for (const [place, { row }] of listed.entries()) {
    row.classList.toggle("is-hover", place === index);
    row.setAttribute("aria-selected", String(place === index));
  }
  const row = listed[index]?.row;
  searchField()?.setAttribute("aria-activedescendant", row?.id ?? "");
  row?.scrollIntoView({ block: "nearest" });
}

function searchField(): HTMLInputElement | null {
  return byId<HTMLInputElement>("cmd-search");
}

declare global {
  interface Window {
    openCmdPalette?: typeof openCmdPalette;
    closeCmdPalette?: typeof closeCmdPalette;
  }
}
window.openCmdPalette = openCmdPalette;
window.closeCmdPalette = closeCmdPalette;
