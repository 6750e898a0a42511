import { beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../../shell/app-context.ts";
import { analyzeCtxModel, initModelActions } from "./model-actions.ts";

beforeEach(() => {
  document.body.innerHTML = "";
  initModelActions({ ...standBy, getCtxTargetId: () => "a" });
});

const dimensions = { x: 10, y: 20.5, z: 3 };
const results: [what: string, answer: object, notice: string][] = [
  ["a measured model", { valid: true, dimensions, health: { status: "ok" } }, "10×20.5×3mm · ok"],
  ["a model of which only the triangles are counted", { valid: true, dimensions: null }, "Analysis complete"],
  ["a broken file", { valid: false, msg: "No triangles" }, "Analysis failed: No triangles"],
];
for (const [what, answer, notice] of results) {
  test(`the analysis of ${what} says: ${notice}`, async () => {
    vi.stubGlobal("fetch", async () => Response.json(answer));
    await analyzeCtxModel();
    expect(document.getElementById("app-toast")?.textContent).toBe(notice);
  });
}
