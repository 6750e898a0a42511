import { expect, test, vi } from "vitest";
import { addAsset } from "../../../testing/assets.ts";
import { openAssistant } from "../../../testing/assistant.ts";
import { editAsset } from "../../assets/asset-edit.ts";
import { registerAiSettingsRoutes } from "./ai-settings.ts";

test("a key is kept when its field is left blank, and never shown", async () => {
  const { ask } = await openAssistant(registerAiSettingsRoutes);
  await ask("POST /api/config/ai", { aiEndpoint: "https://models.example/v1", aiApiKey: "hunter2" });
  await ask("POST /api/config/ai", { aiEndpoint: "", aiModel: "qwen", aiApiKey: "" });
  expect((await ask("GET /api/config/ai")).body).toEqual({ aiEndpoint: "", aiModel: "qwen", aiApiKeySet: true });
});

test("the model's tags join those that the asset has by then", async () => {
  const program = await openAssistant(registerAiSettingsRoutes);
  const { ask, db, model, getModelById, events, writeConfig, readConfig } = program;
  writeConfig({ ...readConfig(), agentBrainMode: "ollama", aiApiKey: "of another provider" });
  addAsset(db, { id: "a", name: "Dragon", tags: ["Toy"] });
  let answer = (_reply: string) => {};
  model.answers('Model name: "Dragon"', new Promise<string>((resolve) => (answer = resolve)));
  const asked = ask("POST /api/ai-classify", { modelId: "a" });
  await vi.waitFor(() => expect(model.requests).toHaveLength(1));
  editAsset(program, getModelById("a")!, { tags: ["Toy", "Gift"] });
  answer('Tags: ["Toy", "动物", " ", 7, "b", "c", "d", "e", "f", "g", "h"] or [none]');
  const tags = ["Toy", "Gift", "动物", "b", "c", "d", "e", "f", "g"];
  expect((await asked).body).toEqual({ success: true, tags });
  expect(getModelById("a")).toMatchObject({ tags, version: 3 });
  expect(events.at(-1)).toEqual(["model.updated", { id: "a", field: "tags" }]);
  expect(model.requests[0]).toMatchObject({ url: expect.stringMatching(/\/api\/chat$/) });
  expect(model.requests[0]!.headers.authorization).toBeUndefined();
});

test("without tags from the model, the asset stays as it is", async () => {
  const { ask, db, model, getModelById } = await openAssistant(registerAiSettingsRoutes);
  addAsset(db, { id: "a", name: "Dragon" });
  const before = getModelById("a");
  const classify = (modelId: string) => ask("POST /api/ai-classify", { modelId });
  expect(await classify("none")).toMatchObject({ status: 404, body: { error: "Model not found" } });
  model.answers("Dragon", "I see a dragon.");
  expect(await classify("a")).toEqual(
    expect.objectContaining({ status: 500, body: { error: "无法解析 AI 响应: I see a dragon." } }),
  );
  model.answers("Dragon", { status: 200, body: "<html>" });
  expect((await classify("a")).status).toBe(500);
  expect(getModelById("a")).toEqual(before);
});
