import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createCollectorApi, showTabPage } from "../collector-api-stand-in.ts";
import { CollectorPanel } from "./collector-panel.ts";

const RED = "https://mugs.example/red";
const BLUE = "https://mugs.example/blue";
const WEB = { [RED]: "<h1>Red mug</h1>", [BLUE]: "<h1>Blue mug</h1>" };

let api: ReturnType<typeof createCollectorApi>;
let panel: CollectorPanel;
beforeEach(() => {
  api = createCollectorApi(WEB);
  panel = new CollectorPanel(api);
});
afterEach(() => {
  panel.destroy();
  document.body.replaceChildren();
});

const byId = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;
const status = () => byId("ppc-status").textContent;
const createdTitles = () =>
  api.agent.callTool.mock.calls
    .filter(([name]) => name === "asset.product.create_package")
    .map(([, args]) => (args as { title: string }).title);

async function preflightUrl(url: string): Promise<void> {
  byId<HTMLInputElement>("ppc-url").value = url;
  byId("ppc-fetch-url").click();
  await vi.waitFor(() => expect(status()).toContain("preflightSummary"));
}

/** Products are made only when they are let go. */
function holdCreation() {
  const held: (() => void)[] = [];
  api.agent.callTool.mockImplementation(async (name) => {
    if (name === "asset.product.create_package") await new Promise<void>((letGo) => held.push(letGo));
    return { result: { assetId: "a" } };
  });
  return held;
}

test("a double click makes one product, while another one can be collected", async () => {
  const held = holdCreation();
  await panel.open();
  await preflightUrl(RED);
  byId("ppc-collect").click();
  byId("ppc-collect").click();
  await preflightUrl(BLUE);
  byId("ppc-collect").click();
  await vi.waitFor(() => expect(held).toHaveLength(2));
  for (const letGo of held) letGo();
  await vi.waitFor(() => expect(api.ui.notify).toHaveBeenCalledTimes(2));
  expect(createdTitles()).toEqual(["Red mug", "Blue mug"]);
});

test("a double click before the page has been read makes one product, too", async () => {
  showTabPage(() => ({ url: RED, html: WEB[RED] }));
  await panel.open({ skipPreflight: true });
  byId("ppc-collect").click();
  byId("ppc-collect").click();
  await vi.waitFor(() => expect(api.ui.notify).toHaveBeenCalled());
  expect(createdTitles()).toEqual(["Red mug"]);
});

test("what a shop calls its product stays text, and what it lacks is named", async () => {
  const title = `<img src=x onerror="alert(1)">`;
  showTabPage(() => ({ url: RED, title, html: "" }));
  await panel.open();
  const summary = byId("ppc-summary");
  expect(summary.querySelector("b")!.textContent).toBe(title);
  expect(summary.querySelector("img")).toBeNull();
  expect(summary.querySelector(".ppc-missing")!.textContent).toContain("en missingPrice、en missingSku");
});

test("a product that is open in the browser is read there, not once more from the web", async () => {
  showTabPage(() => ({ url: `${RED}?from=search`, html: WEB[RED] }));
  await panel.open();
  await preflightUrl(RED);
  expect(api.network.fetch).not.toHaveBeenCalled();
});

test("a page that comes late doesn't take the place of what was asked for after it", async () => {
  await panel.open();
  let answerLate = () => {};
  const late = new Promise<void>((resolve) => {
    answerLate = resolve;
  });
  api.network.fetch.mockImplementationOnce(async () => {
    await late;
    return { status: 200, text: async () => WEB[RED], json: async () => null };
  });
  const red = panel.collectUrl(RED);
  await vi.waitFor(() => expect(api.network.fetch).toHaveBeenCalled());
  await preflightUrl(BLUE);
  answerLate();
  await red;
  await panel.collect();
  expect(createdTitles()).toEqual(["Red mug", "Blue mug"]);
});

test("a failure is shown, and reaches whoever has an address collected", async () => {
  await panel.open();
  expect(status()).toBe("en noBrowser");
  expect(byId("ppc-status").className).toContain("is-error");
  await expect(panel.collectUrl("https://mugs.example/gone")).rejects.toThrow("out of reach");
  expect(status()).toContain("out of reach");
  api.agent.callTool.mockRejectedValue(new Error("HTTP 409"));
  await expect(panel.collectUrl(RED)).rejects.toThrow("HTTP 409");
  expect(status()).toBe("HTTP 409");
  expect(await panel.collect()).toBeUndefined();
});

test("the keyboard stays in the drawer, leaves it by Escape, and is back where it was", async () => {
  const button = document.body.appendChild(document.createElement("button"));
  button.focus();
  await panel.open();
  const press = (key: string) =>
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
  byId("ppc-collect").focus();
  press("Tab");
  expect(document.activeElement!.id).toBe("ppc-close");
  press("Escape");
  expect(byId("ppc-overlay").hidden).toBe(true);
  expect(document.activeElement).toBe(button);
});
