import { expect, test } from "vitest";
import { acceptDecimalCommas } from "./decimal-comma.ts";

acceptDecimalCommas();
document.body.innerHTML = '<input type="number" step="any">';
const field = document.querySelector("input")!;

/** As an English browser does it: whatever its number fields don't take is dropped without a word. */
function insert(data: string): void {
  const event = (type: string) => new InputEvent(type, { data, bubbles: true });
  field.dispatchEvent(event("beforeinput"));
  const taken = data.replace(/[^\d.]/g, "");
  if (!taken) return;
  field.value += taken;
  field.dispatchEvent(event("input"));
}

const typed: Record<string, string> = {
  "44,50": "44.50",
  "7,5": "7.5",
  "0,125": "0.125",
  "1.234,50": "1234.50",
  "1,234": "1234",
  "1,234,567": "1234567",
  "1,234.50": "1234.50",
  "12": "12",
};
for (const [text, value] of Object.entries(typed)) {
  test(`${text} counts as ${value}, typed or pasted`, () => {
    for (const pieces of [[...text], [text]]) {
      field.value = "";
      for (const piece of pieces) insert(piece);
      field.dispatchEvent(new Event("change", { bubbles: true }));
      expect(field.value).toBe(value);
    }
  });
}
