import { expect, test } from "vitest";
import { initAgentCanvas } from "./agent-canvas.ts";

Element.prototype.animate = () => ({ finished: Promise.resolve() }) as unknown as Animation;

test("what happens to an asset is drawn at its card, and nowhere while the library is hidden", () => {
  document.body.innerHTML = `<main hidden><div id="card-grid"><article class="asset-card" data-id="a"></article></div></main>`;
  initAgentCanvas();
  const isDrawn = (type: string) => {
    document.dispatchEvent(new CustomEvent("sse:model", { detail: { type, payload: { id: "a" } } }));
    return !document.getElementById("agent-canvas")!.hasAttribute("hidden");
  };
  expect([isDrawn("model.created"), isDrawn("model.updated")]).toEqual([false, false]);
  document.querySelector("main")!.hidden = false;
  expect(isDrawn("model.updated")).toBe(true);
});
