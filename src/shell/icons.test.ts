import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { applyIcons, iconSvg } from "./icons.ts";

const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
beforeEach(() => warn.mockClear());
afterEach(() => document.body.replaceChildren());

const names =
  "activity archive arrow-left ban book-open bookmark bot box brain car check chevron-down chevron-left chevron-right chevrons-right circle circle-alert circle-check circle-x clipboard cog compass copy download external-link eye factory file-spreadsheet file-text flag flame flower-2 folder folder-clock folder-open gamepad-2 gem globe hand hard-drive heart history home hourglass image inbox info keyboard landmark languages layers layout-grid leaf library lightbulb link list loader-circle maximize minus monitor music package palette paperclip pause paw-print pencil pin pizza play plug plus printer puzzle refresh rocket rotate-ccw ruler scissors search settings skip-forward skull sparkles square square-check star swords tag trash triangle-alert type undo-2 ungroup user utensils video wrench x zap";

test("every icon that the page and plug-ins may name has a drawing", () => {
  for (const name of names.split(" ")) expect(iconSvg(name), name).toMatch(/^<svg .*<\/svg>$/);
  expect(warn).not.toHaveBeenCalled();
});

test("a drawing takes the asked size and keeps its stroke", () => {
  document.body.innerHTML = iconSvg("search", 40);
  const drawing = document.querySelector("svg");
  expect(drawing?.getAttribute("width")).toBe("40");
  expect(drawing?.getAttribute("height")).toBe("40");
  expect(drawing?.getAttribute("stroke-width")).toBe("2");
  expect(drawing?.classList[0]).toBe("icon");
});

test("an unknown icon is empty and named once in a warning", () => {
  expect(iconSvg("panda")).toBe("");
  expect(warn.mock.calls).toEqual([["[icons] unknown icon: panda"]]);
});

test("marked elements below the root are filled, at their size or at 16 pixels", () => {
  document.body.innerHTML = `<button data-icon="plus">Add<i data-icon="x" data-icon-size="20px"></i>
    <i data-icon="x" data-icon-size="0"></i><i data-icon="x" data-icon-size="abc"></i><i data-icon="x"></i></button>`;
  const button = document.querySelector("button");
  applyIcons(button ?? undefined);
  expect(button?.textContent).toContain("Add");
  expect([...document.querySelectorAll("svg")].map((drawing) => drawing.getAttribute("width"))).toEqual([
    "20",
    "16",
    "16",
    "16",
  ]);
});
