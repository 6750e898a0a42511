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
  ["a broken file", { valid: false, msg: "disk full" }, "Analysis failed: disk full"],
  [
    "a file that ends too early",
    { valid: false, error: "文件截断：期望 1084 字节，实际 984" },
    "Analysis failed: The file is cut off after 984 of 1,084 bytes",
  ],
];
for (const [what, answer, notice] of results) {
  test(`the analysis of ${what} says: ${notice}`, async () => {
    vi.stubGlobal("fetch", async () => Response.json(answer));
    await analyzeCtxModel();
    expect(document.getElementById("app-toast")?.textContent).toBe(notice);
  });
}
