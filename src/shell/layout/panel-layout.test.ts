import { afterAll, beforeAll, expect, test } from "vitest";
import { initPaneLayout } from "./panel-layout.ts";

// There is no layout here, so the elements say how large they are.
const sizes: Record<string, number> = {
  "app-body": 1440,
  sidebar: 220,
  "right-panel": 320,
  "detail-body": 800,
  "viewer-panel": 448,
};

beforeAll(() => {
  document.body.innerHTML = `<button id="sb-collapse-btn"></button><div id="app-body" class="rp-open">
    <nav id="sidebar"></nav><div id="dh-left" tabindex="0"></div><div id="dh-right" tabindex="0"></div>
    <aside id="right-panel"><div id="detail-view"><div id="detail-body">
      <div id="viewer-panel"></div><div id="dh-preview" tabindex="0"></div></div></div></aside></div>`;
  for (const [id, size] of Object.entries(sizes)) {
    for (const name of ["clientWidth", "clientHeight", "offsetWidth", "offsetHeight"]) {
      Object.defineProperty(document.getElementById(id), name, { get: () => size });
    }
  }
  for (const handle of document.querySelectorAll<HTMLElement>("[id^=dh-]")) {
    handle.setPointerCapture = () => {};
    handle.hasPointerCapture = () => false;
  }
  initPaneLayout();
});
afterAll(() => localStorage.clear());

const handle = (id: string) => document.getElementById(id) as HTMLElement;
const width = (name: string) => document.documentElement.style.getPropertyValue(name);
const press = (id: string, key: string) =>
  handle(id).dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
const frame = () => new Promise((done) => requestAnimationFrame(done));
function point(id: string, type: string, clientX: number) {
  handle(id).dispatchEvent(new PointerEvent(type, { clientX, pointerId: 1, button: 0, bubbles: true }));
}

test("dragging the right border to the left widens the details, and releasing keeps the width", async () => {
  point("dh-right", "pointerdown", 1100);
  point("dh-right", "pointermove", 1050);
  await frame();
  expect(width("--right-w")).toBe("370px");
  expect(localStorage.getItem("--right-w")).toBeNull();
  point("dh-right", "pointerup", 1050);
  expect(localStorage.getItem("--right-w")).toBe("370");
});

test("Escape ends a drag, gives the old width back and reaches nobody else", async () => {
  let heard = 0;
  const listen = () => heard++;
  document.addEventListener("keydown", listen);
  point("dh-left", "pointerdown", 220);
  point("dh-left", "pointermove", 300);
  press("dh-left", "Escape");
  point("dh-left", "pointermove", 350);
  await frame();
  document.removeEventListener("keydown", listen);
  expect({ width: width("--left-w"), stored: localStorage.getItem("--left-w"), heard }).toEqual({
    width: "220px",
    stored: null,
    heard: 0,
  });
});

const keys = [
  { id: "dh-left", key: "ArrowLeft", storageKey: "--left-w", stored: "204" },
  { id: "dh-right", key: "ArrowLeft", storageKey: "--right-w", stored: "336" },
  { id: "dh-right", key: "End", storageKey: "--right-w", stored: "520" },
  { id: "dh-preview", key: "ArrowDown", storageKey: "qz-preview-ratio", stored: "0.58" },
  { id: "dh-preview", key: "Enter", storageKey: "qz-preview-ratio", stored: null },
];
for (const { id, key, storageKey, stored } of keys) {
  test(`${key} on ${id} stores ${stored}`, () => {
    press(id, key);
    expect(localStorage.getItem(storageKey)).toBe(stored);
  });
}

test("the sidebar's button folds it, and tells screen readers", () => {
  handle("sb-collapse-btn").click();
  expect(handle("app-body").classList.contains("sb-collapsed")).toBe(true);
  expect(handle("sb-collapse-btn").getAttribute("aria-expanded")).toBe("false");
  expect(localStorage.getItem("sb-collapsed")).toBe("1");
});
