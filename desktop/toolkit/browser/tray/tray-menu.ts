import { Variant } from "@jellybrick/dbus-next";
import type { TrayMenuItem } from "../../platform.ts";

interface Entry {
  id: number;
  look: Record<string, Variant>;
  click(): void;
  children: Entry[];
}

type Layout = [id: number, look: Record<string, Variant>, children: Variant[]];
type Click = [id: number, type: string, data: Variant, time: number];

export const MENU = "com.canonical.dbusmenu";
const VERSION = 3;
/** The menu never changes. */
const REVISION = 1;
const WITH_ALL_BELOW = -1;

export const typed = (signature: string, value: unknown) => new Variant(signature, value);

/** The menu of a tray icon, as panels ask for it. */
export function createTrayMenu(items: readonly TrayMenuItem[]) {
  const entries: Entry[] = [];
  const root = addEntry({ label: "", submenu: items });
  const properties = {
    Version: typed("u", VERSION),
    TextDirection: typed("s", "ltr"),
    Status: typed("s", "normal"),
    IconThemePath: typed("as", []),
  };
  return {
    properties,
    answers: {
      [`${MENU}.GetLayout`]: (id: number, depth: number) => {
        return answer("u(ia{sv}av)", REVISION, layout(entries[id] ?? root, depth));
      },
      [`${MENU}.GetGroupProperties`]: (ids: number[]) => {
        const asked = ids.length > 0 ? ids.flatMap((id) => entries[id] ?? []) : entries;
        return answer(
          "a(ia{sv})",
          asked.map(({ id, look }) => [id, look]),
        );
      },
      [`${MENU}.Event`]: (...click: Click) => {
        press(click);
        return answer("");
      },
      [`${MENU}.EventGroup`]: (clicks: Click[]) => {
        clicks.forEach(press);
        return answer("ai", []);
      },
      [`${MENU}.AboutToShow`]: () => answer("b", false),
      [`${MENU}.AboutToShowGroup`]: () => answer("aiai", [], []),
    },
  };

  function addEntry(item: TrayMenuItem): Entry {
    const entry: Entry = { id: entries.length, look: lookOf(item), click: () => {}, children: [] };
    entries.push(entry);
    if (item === "separator") return entry;
    if ("submenu" in item) entry.children = item.submenu.map(addEntry);
    else entry.click = item.click;
    return entry;
  }

  function press([id, type]: Click): void {
    if (type === "clicked") entries[id]?.click();
  }
}

function lookOf(item: TrayMenuItem): Record<string, Variant> {
  if (item === "separator") return { type: typed("s", "separator") };
  const label = typed("s", item.label.replaceAll("_", "__")); // a single one marks the next letter as a key
  return "submenu" in item ? { label, "children-display": typed("s", "submenu") } : { label };
}

function layout({ id, look, children }: Entry, depth = WITH_ALL_BELOW): Layout {
  const below = depth === 0 ? [] : children.map((child) => typed("(ia{sv}av)", layout(child, depth - 1)));
  return [id, look, below];
}

function answer(signature: string, ...body: unknown[]): [string, unknown[]] {
  return [signature, body];
}
