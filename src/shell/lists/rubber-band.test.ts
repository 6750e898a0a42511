import { expect, test, vi } from "vitest";
import { bindRubberBand } from "./rubber-band.ts";

const frames = [
  { name: "a frame of 5 by 20 px", to: [105, 120], caught: ["near"] },
  { name: "one drawn to the upper left", to: [20, 20], caught: ["far"] },
  { name: "a click that trembles", to: [107, 107], caught: null },
];
for (const { name, to, caught } of frames) {
  test(`${name} catches ${caught?.join() ?? "nothing"}`, () => {
    document.body.innerHTML = '<div id="area"><p class="item" id="near"></p><p class="item" id="far"></p></div>';
    const [area, near, far] = ["area", "near", "far"].map((id) => document.getElementById(id)!);
    Object.defineProperty(area, "clientWidth", { value: 500 });
    near!.getBoundingClientRect = () => new DOMRect(100, 110, 50, 50);
    far!.getBoundingClientRect = () => new DOMRect(0, 0, 50, 50);
    const onCaught = vi.fn();
    bindRubberBand({ area: area!, itemSelector: ".item", minSizePx: 8, onCaught });
    const at = ([clientX, clientY]: number[]) => ({ clientX, clientY, button: 0, bubbles: true });
    area!.dispatchEvent(new PointerEvent("pointerdown", at([100, 100])));
    document.dispatchEvent(new PointerEvent("pointerup", at(to)));
    expect(onCaught.mock.calls[0]?.[0].map((item: HTMLElement) => item.id) ?? null).toEqual(caught);
  });
}
