/*
 * Drives the agent settings through the application's real page markup and records what is sent to
 * the server. The fake fetch answers by method and path, and a test puts in an answer only where
 * the default, an empty success, won't do. Both the record and the answers are emptied before each
 * test, while the form fields keep what was typed. Most checks compare the message shown with the
 * exact requests sent.
 */
import { beforeEach, expect, test, vi } from "vitest";
import page from "../../../index.html?raw";
import { initAgentPane, showAgentSettings } from "./agent-pane.ts";

document.body.innerHTML = /<body[^>]*>([\s\S]*)<\/body>/.exec(page)![1]!;
const field = (id: string) => document.getElementById(id) as HTMLInputElement;
const textOf = (id: string) => document.getElementById(id)!.textContent;
/**
 * Requests that change something; plain reads are answered but not recorded.
 */
const requests: [request: string, body: unknown][] = [];
const answers = new Map<string, () => Response>();
vi.stubGlobal("fetch", async (path: string, { method = "GET", body }: { method?: string; body?: string } = {}) => {
  if (method !== "GET") requests.push([`${method} ${path}`, body && JSON.parse(body)]);
  return answers.get(`${method} ${path}`)?.() ?? Response.json({});
});
/**
 * Makes a new response per call, as the body of a response can be read only once.
 */
const refused = () => Response.json({ error: "locked" }, { status: 503 });
// Comes after the markup and the fake fetch, so that whatever the pane looks up or requests is
// there.
initAgentPane();

beforeEach(() => {
  requests.length = 0;
  answers.clear();
});

test("a language model is saved as it was typed, and an address without a scheme is refused", async () => {
  const save = async (endpoint: string, key: string) => {
    field("ai-endpoint-input").value = endpoint;
    field("ai-apikey-input").value = key;
    field("save-ai-config-btn").click();
    // The button being enabled again marks the end of a save, after which the message can be read.
    await vi.waitFor(() => expect(field("save-ai-config-btn").disabled).toBe(false));
    return textOf("ai-config-msg");
  };
  field("ai-model-input").value = "llama3";
  // Has a host and a port but no scheme. The next line proves that it was refused before anything
  // was sent.
  expect(await save("localhost:11434", "")).toBe("Endpoint must start with http:// or https://");
  expect(requests).toEqual([]);
  // The spaces around the address go, but its capitals stay: the scheme is recognised in any case.
  // A blank key isn't sent at all, as the first of the two bodies below shows.
  expect(await save(" HTTPS://models.example ", "")).toBe("Saved");
  expect(await save("", "k")).toBe("Saved");
  expect(requests.map(([, body]) => body)).toEqual([
    { aiEndpoint: "HTTPS://models.example", aiModel: "llama3" },
    { aiEndpoint: "", aiModel: "llama3", aiApiKey: "k" },
  ]);
  answers.set("POST /api/config/ai", refused);
  expect(await save("", "k")).toMatch(/^Save failed .*locked/);
});

test("a blank API key makes one where none is set, and keeps the one that is", async () => {
  const input = field("mcp-apikey-input");
  const save = () => field("save-mcp-config-btn").click();
  // The server says that no key is set, so a blank field leads to a new one of 64 hex digits. The
  // key shown must be the same as the one sent.
  answers.set("GET /api/settings", () => Response.json({ mcpApiKey: "" }));
  save();
  await vi.waitFor(() => expect(input.value).toMatch(/^[0-9a-f]{64}$/));
  expect(requests).toEqual([["POST /api/settings", { mcpApiKey: input.value }]]);

  // The asterisks tell that a key is set without giving it away. They mustn't land in the field,
  // or the next save would store them as the key.
  showAgentSettings({ mcpApiKey: "***" });
  expect([input.value, input.type]).toEqual(["", "password"]);
  answers.set("GET /api/settings", () => Response.json({ mcpApiKey: "***" }));
  save();
  await vi.waitFor(() => expect(textOf("mcp-config-msg")).toBe("Saved"));
  // The key is missing from the body, not sent as blank, so the one in place isn't overwritten.
  expect(requests.at(-1)).toEqual(["POST /api/settings", {}]);
});

test("the embedding model is saved for questions and assets alike, or not at all", async () => {
  const save = async (dimensions: string) => {
    field("embed-dims-input").value = dimensions;
    field("save-embed-config-btn").click();
    await vi.waitFor(() => expect(field("save-embed-config-btn").disabled).toBe(false));
    return textOf("embed-config-msg");
  };
  field("embed-model-input").value = "better";
  // One above the upper limit; the list of requests further down has no trace of it.
  expect(await save("65537")).toBe("Dimensions must be between 1 and 65536");
  // Zero counts as no entry here: both requests carry 768 instead.
  expect(await save("0")).toBe("Saved");
  expect(requests).toEqual([
    ["POST /api/embed/config", { dimensions: 768, modelName: "better" }],
    ["POST /api/settings", { embeddingDimensions: 768, embeddingModel: "better" }],
  ]);
  answers.set("POST /api/embed/config", refused);
  expect(await save("5000")).toBe("Save failed");
  // Two requests from the save before, plus the refused one. The settings aren't sent after that
  // refusal, so the two places don't come to disagree.
  expect(requests).toHaveLength(3);
});

test("what the assistant may do is only shown as changed when it is stored", async () => {
  const rules = "/api/policy/settings";
  // A stored rule whose scope holds the memory weights; saving new weights has to replace it.
  const old = {
    id: "old",
    tool_pattern: "__memory_weights__",
    risk_level: "L0",
    auto_approve: 0,
    scope: "weights:1,0,0",
  };
  answers.set(`GET ${rules}`, () => Response.json([old]));
  answers.set(`PUT ${rules}`, refused);
  field("open-autonomy-settings-btn").click();
  const panel = document.querySelector<HTMLElement>(".autonomy-card")!;
  await vi.waitFor(() => expect(panel.textContent).toContain("weights:1,0,0"));
  const box = panel.querySelector<HTMLInputElement>(".set-row input")!;
  // The click ticks the box at once. As the server refuses, the tick has to be taken away again.
  box.click();
  await vi.waitFor(() => expect(panel.textContent).toMatch(/Save failed: .*locked/));
  expect(box.checked).toBe(false);

  const [cosine, recency] = panel.querySelectorAll<HTMLInputElement>("input[type=range]");
  const saveWeights = [...panel.querySelectorAll("button")].find(({ textContent }) => textContent === "Save Weights")!;
  const slide = (slider: HTMLInputElement, value: string) => {
    slider.value = value;
    slider.dispatchEvent(new Event("input"));
  };
  // With cosine at 0.5 the sum is 0.90, so the two other sliders make up 0.4: recency 0.3 and the
  // last one 0.1. Raising recency to 0.4 then gives exactly 1.
  slide(cosine!, "0.5");
  saveWeights.click();
  expect(panel.textContent).toContain("Sum: 0.90");
  expect(panel.textContent).toContain("Weights must sum to 1.0");
  slide(recency!, "0.4");
  saveWeights.click();
  await vi.waitFor(() => expect(saveWeights.nextSibling!.textContent).toMatch(/^Save failed: /));
  // The browser's own copy must not be written when the server has refused the weights.
  expect(localStorage.getItem("qb_memory_weights")).toBe(null);

  // Without an entry the fake server answers with success, so the same click now goes through.
  answers.delete(`PUT ${rules}`);
  requests.length = 0;
  saveWeights.click();
  await vi.waitFor(() => expect(localStorage.getItem("qb_memory_weights")).not.toBe(null));
  const record = {
    tool_pattern: "__memory_weights__",
    risk_level: "L0",
    auto_approve: 0,
    scope: "weights:0.5,0.4,0.1",
  };
  // The new rule is stored before the old one is deleted, so a break between the two steps still
  // leaves one in place. The deletion has no body, hence undefined.
  expect(requests).toEqual([
    [`PUT ${rules}`, record],
    [`DELETE ${rules}/old`, undefined],
  ]);
});
