import { expect, test } from "vitest";
import { computePaneLayout, computePreviewHeight, readStoredSize } from "./pane-sizes.ts";

const open = { leftPx: 220, rightPx: 320, isDetailOpen: true, isDetailFolded: false, isSidebarCollapsed: false };
const closed = { ...open, isDetailOpen: false };

const windows = [
  { name: "wide", state: { ...open, bodyPx: 1440 }, left: 220, right: 320 },
  {
    name: "both panes at their widest",
    state: { ...open, bodyPx: 1200, leftPx: 380, rightPx: 520 },
    left: 380,
    right: 492,
  },
  { name: "narrow with the panel open", state: { ...open, bodyPx: 900 }, left: 48, right: 320, isAutoCompact: true },
  { name: "narrow with the panel closed", state: { ...closed, bodyPx: 900 }, left: 220, right: 320 },
  { name: "too narrow for three panes", state: { ...open, bodyPx: 700 }, left: 120, right: 320, isOverlay: true },
  { name: "a phone", state: { ...open, bodyPx: 390 }, left: 48, right: 320, isOverlay: true, isAutoCompact: true },
  {
    name: "a folded panel",
    state: { ...open, bodyPx: 700, isDetailFolded: true },
    left: 48,
    right: 48,
    isAutoCompact: true,
  },
  { name: "a collapsed sidebar", state: { ...open, bodyPx: 1440, isSidebarCollapsed: true }, left: 48, right: 320 },
];
for (const { name, state, left, right, isOverlay = false, isAutoCompact = false } of windows) {
  test(`${name}: sidebar ${left} px, details ${right} px`, () => {
    expect(computePaneLayout(state)).toEqual({ isOverlay, isAutoCompact, leftPx: left, rightPx: right });
  });
}

test("a low detail panel keeps a small preview, and room for the tabs otherwise", () => {
  expect(computePreviewHeight(300, 0.56)).toEqual({ isLow: true, minPx: 160, maxPx: 160, heightPx: 160 });
  expect(computePreviewHeight(800, 0.85)).toMatchObject({ isLow: false, heightPx: 602 });
});

test("a stored width is held within its limits, and an unreadable one is forgotten", () => {
  const stored: Record<string, number> = { 500: 380, abc: 220, "": 220, " ": 220, 300: 300 };
  for (const [text, expected] of Object.entries(stored)) {
    localStorage.setItem("--left-w", text);
    expect(readStoredSize("left"), text).toBe(expected);
  }
});
