import { beforeEach, expect, test } from "vitest";
import { initPrintEstimate, showMaterialEstimate } from "./print-estimate.ts";

const byId = (id: string) => document.getElementById(id) as HTMLInputElement;

function change(id: string, value: string) {
  byId(id).value = value;
  byId(id).dispatchEvent(new Event(byId(id).tagName === "SELECT" ? "change" : "input"));
}

beforeEach(() => {
  localStorage.clear();
  document.body.innerHTML = `
    <section id="material-estimate-section" hidden></section><p id="vol-display"></p><p id="est-result"></p>
    <select id="est-material"><option>PLA</option></select><input id="est-infill" value="15">
    <select id="est-price-mode"><option value="kg"></option><option value="spool"></option></select>
    <select id="est-currency"><option>EUR</option><option>USD</option></select>
    <span id="est-price-label"></span><input id="est-price">
    <label id="est-net-field"><input id="est-net-grams"></label><p id="est-cost"></p>`;
});

test("each way of buying keeps its own price, also after a reload", () => {
  initPrintEstimate();
  showMaterialEstimate(1_000_000);
  expect(byId("est-result").textContent).toBe("≈ 502.2 g");
  expect(byId("est-cost").textContent).toBe("Enter a valid price");
  change("est-price", "20");
  change("est-price-mode", "spool");
  expect([byId("est-price").value, byId("est-net-field").hidden]).toEqual(["", false]);
  change("est-price", "15");
  change("est-net-grams", "0");
  expect(byId("est-cost").textContent).toBe("Enter a net spool weight above zero");
  change("est-net-grams", "750");
  expect(byId("est-cost").textContent?.replaceAll("\u00a0", " ")).toContain("USD 10.04 · USD 20.00/kg");

  initPrintEstimate();
  expect([byId("est-price-mode").value, byId("est-price").value]).toEqual(["spool", "15"]);
  change("est-price-mode", "kg");
  expect(byId("est-price").value).toBe("20");
});

test("stored settings that make no sense are left out", () => {
  const stored = { mode: "spool", currency: "XYZ", spool: "9".repeat(33), net: 500 };
  localStorage.setItem("qz-material-pricing", JSON.stringify(stored));
  initPrintEstimate();
  const values = ["est-price-mode", "est-currency", "est-price", "est-net-grams"].map((id) => byId(id).value);
  expect(values).toEqual(["spool", "USD", "", "1000"]);
  showMaterialEstimate(Number.NaN);
  expect(byId("material-estimate-section").hidden).toBe(true);
});
