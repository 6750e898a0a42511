import { expect, test, vi } from "vitest";
import { initAgentCanvas } from "./agent-canvas.ts";

Element.prototype.animate = () => ({ finished: Promise.resolve() }) as unknown as Animation;

const cards = ["a", "b"].map((id) => `<article class="asset-card" data-id="${id}"></article>`).join("");
document.body.innerHTML = `<main hidden><p></p><div id="card-grid">${cards}</div></main>`;
initAgentCanvas();

test("what happens to an asset is drawn at its card, and nowhere while the library is hidden", () => {
  const isDrawn = (type: string) => {
    document.dispatchEvent(new CustomEvent("sse:model", { detail: { type, payload: { id: "a" } } }));
    return !document.getElementById("agent-canvas")!.hasAttribute("hidden");
  };
  expect([isDrawn("model.created"), isDrawn("model.updated")]).toEqual([false, false]);
  document.querySelector("main")!.hidden = false;
  expect(isDrawn("model.updated")).toBe(true);
});

test("the frame around related assets goes along when a notice above them closes", async () => {
  const notice = document.querySelector("p")!;
  for (const card of document.querySelectorAll(".asset-card")) {
    card.getBoundingClientRect = () => new DOMRect(50, notice.isConnected ? 150 : 100, 80, 80);
  }
  const detail = { type: "agent.suggestion", payload: { affectedIds: ["a", "b"] } };
  document.dispatchEvent(new CustomEvent("sse:agent", { detail }));
  const top = () => document.querySelector(".agent-outline rect")!.getAttribute("y");
  expect(top()).toBe("136");
  notice.remove();
  await vi.waitFor(() => expect(top()).toBe("86"));
});
