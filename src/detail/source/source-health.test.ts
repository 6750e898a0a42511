import { beforeEach, expect, test, vi } from "vitest";
import page from "../../../index.html?raw";
import { standBy } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { connectDetail } from "../shown-asset.ts";
import { checkSourceHealth } from "./source-health.ts";

const indexed = (id: string): Asset => ({ id, name: id, tags: [], storageMode: "index" });
let openId: string;
let answer: () => Promise<Response>;

beforeEach(() => {
  document.body.innerHTML = /<body[^>]*>([\s\S]*)<\/body>/.exec(page)![1]!;
  openId = "a";
  connectDetail({ ...standBy, getCurrentModelId: () => openId });
  vi.stubGlobal("fetch", () => answer());
});

const card = () => document.getElementById("source-health-card")!;
const seen = () => [
  card().hidden,
  document.getElementById("source-health-title")!.textContent,
  document.getElementById("source-relink-btn")!.hidden,
];

test("a lost source is told and can be looked for; a healthy one only says so", async () => {
  const asset = indexed("a");
  answer = async () => Response.json({ status: "missing", missingFiles: 1, expectedFiles: 2 });
  await checkSourceHealth(asset);
  expect([...seen(), asset.sync_state]).toEqual([false, "Source disconnected", false, "missing"]);
  answer = async () => Response.json({ status: "healthy", availableFiles: 2, expectedFiles: 2 });
  await checkSourceHealth(asset);
  expect([...seen(), asset.sync_state]).toEqual([false, "Source connected", true, "ok"]);
  await checkSourceHealth({ ...asset, storageMode: "copy" });
  expect(card().hidden).toBe(true);
});

test("an answer for an asset that isn't shown any more leaves the card alone", async () => {
  let answerLate = (_health: Response) => {};
  answer = () => new Promise((done) => (answerLate = done));
  const asset = indexed("a");
  const check = checkSourceHealth(asset);
  openId = "b";
  answerLate(Response.json({ status: "offline" }));
  await check;
  expect([seen()[1], asset.sync_state]).toEqual(["Source reference", "offline"]);
});
