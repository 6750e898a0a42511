import { beforeEach, expect, test, vi } from "vitest";
import page from "../../index.html?raw";
import { standBy } from "../shell/app-context.ts";
import { initProductPackage } from "./package-dialog.ts";

document.body.innerHTML = /<body[^>]*>([\s\S]*)<\/body>/.exec(page)![1]!;
const byId = <Kind extends HTMLElement = HTMLInputElement>(id: string) => document.getElementById(id) as Kind;

const selected = new Set(["model", "photo"]);
const openDetailById = vi.fn(async () => true);
const clearSelection = vi.fn();
const answer = vi.fn((_body: object) => Response.json({ ok: true, result: { assetId: "new", linkedCount: 1 } }));
initProductPackage({ ...standBy, getSelectedIds: () => selected, openDetailById, clearSelection });

beforeEach(() => {
  vi.clearAllMocks();
  vi.stubGlobal("fetch", async (_path: string, { body }: RequestInit) => answer(JSON.parse(String(body))));
  window.openProductPackageModal!();
});

function create(texts: Record<string, string>) {
  for (const [id, text] of Object.entries(texts)) byId(id).value = text;
  byId("pp-confirm").click();
}

test("a package is made of what was filled in and selected, and opened", async () => {
  expect(byId("product-package-linked-hint").textContent).toBe("Will link 2 selected assets");
  create({ "pp-title": " Lamp ", "pp-price": "0", "pp-tags": "a，b;a", "pp-attributes": "color=black" });
  await vi.waitFor(() => expect(openDetailById).toHaveBeenCalledWith("new"));
  expect(answer.mock.calls).toEqual([
    [
      {
        title: "Lamp",
        sku: "",
        platform: "manual",
        sourceUrl: "",
        linkedAssetIds: ["model", "photo"],
        metadata: {
          platformIntent: ["manual"],
          tags: ["a", "b"],
          price: 0,
          currency: "USD",
          attributes: { color: "black" },
        },
      },
    ],
  ]);
  expect(document.getElementById("app-toast")?.textContent).toBe("Product package created, linked 1 asset");
  expect(byId("product-package-overlay").hidden).toBe(true);
});

test("a mistake or a failure keeps the dialog open with all that was typed", async () => {
  create({ "pp-title": "Lamp", "pp-attributes": '{"color": }' });
  await vi.waitFor(() => expect(document.getElementById("app-toast")?.textContent).toMatch(/mistake in their JSON/));
  expect(answer).not.toHaveBeenCalled();
  answer.mockImplementationOnce(() => Response.json({ error: "disk full" }, { status: 500 }));
  create({ "pp-attributes": "" });
  await vi.waitFor(() => expect(document.getElementById("app-toast")?.textContent).toMatch(/disk full/));
  expect([byId("product-package-overlay").hidden, byId("pp-title").value]).toEqual([false, "Lamp"]);
  await vi.waitFor(() => expect(byId<HTMLButtonElement>("pp-confirm").disabled).toBe(false));
});

test("a late answer leaves alone what the user has begun since: another package, and its selection", async () => {
  let answerLate = () => {};
  const isLate = new Promise<void>((resolve) => (answerLate = resolve));
  vi.stubGlobal("fetch", async () => {
    await isLate;
    return answer({});
  });
  create({ "pp-title": "Lamp" });
  byId("pp-cancel").click();
  window.openProductPackageModal!();
  byId("pp-title").value = "Vase";
  answerLate();
  await vi.waitFor(() => expect(document.getElementById("app-toast")?.textContent).toMatch(/created/));
  expect([byId("product-package-overlay").hidden, byId("pp-title").value]).toEqual([false, "Vase"]);
  expect([clearSelection, openDetailById].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
});

test("the page asks before it goes while the dialog holds something typed", () => {
  const isAsked = () => !window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
  expect(isAsked()).toBe(false);
  byId("pp-title").dispatchEvent(new Event("input", { bubbles: true }));
  expect(isAsked()).toBe(true);
  byId("pp-cancel").click();
  expect(isAsked()).toBe(false);
  window.openProductPackageModal!();
  expect(isAsked()).toBe(false);
});

test("Escape takes away what was typed only when the user agrees", async () => {
  const answerQuestion = async (button: string) => {
    byId("pp-title").dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }));
    await vi.waitFor(() => expect(byId("dlg-overlay").hidden).toBe(false));
    document.querySelector<HTMLElement>(`#dlg-overlay .${button}`)!.click();
    await vi.waitFor(() => expect(byId("dlg-overlay").hidden).toBe(true));
  };
  byId("pp-title").dispatchEvent(new Event("input", { bubbles: true }));
  await answerQuestion("btn-cancel");
  expect(byId("product-package-overlay").hidden).toBe(false);
  await answerQuestion("btn-confirm");
  await vi.waitFor(() => expect(byId("product-package-overlay").hidden).toBe(true));
});
