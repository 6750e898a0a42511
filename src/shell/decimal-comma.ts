import { findNumber, readTypedNumber } from "../../common/typed-number.ts";
import { el } from "./element.ts";

/** They leave the end of the field, or use its number. */
const LEAVING_KEYS = new Set(["ArrowLeft", "ArrowRight", "Home", "End", "Tab", "Enter", "ArrowUp", "ArrowDown"]);
const NOTHING = { text: "", number: "" };

/**
 * Browsers misread numbers: an English one makes 4450 of "44,50", a German one 1.2345 of "1.234,50". So the text that is
 * typed into a number field is read anew with each key, and the field shows at once what it means. It never waits with this
 * until it is left: some fields are saved while one types, and a page can go at any time.
 *
 * Number fields tell neither their text nor where the cursor is. So the text is remembered while the cursor stays behind it.
 */
export function acceptDecimalCommas(): void {
  const decimalSign = findDecimalSign();
  // What a field shows has to mean the same when it is typed: a German browser in Switzerland may show "1.234" for a fraction.
  const parts = Intl.NumberFormat().formatToParts(12_345);
  const thousandsSign = parts.find(({ type, value }) => type === "group" && value !== decimalSign)?.value;
  let typed = NOTHING;

  document.addEventListener("beforeinput", (event) => {
    const { target: field, inputType } = event;
    if (!isNumberField(field) || !event.cancelable || isFromArrows(event)) return;
    if (Number(field.value) !== (Number(typed.number) || 0)) typed = NOTHING; // it isn't all that the field holds
    const added = findNumber(event.data ?? "");
    if (!typed.text && /^[.,]$/.test(added) && /^\d+$/.test(field.value)) {
      typed = { text: field.value, number: field.value }; // if the cursor isn't behind that, the next key notices
    }
    if (added) readAnew(event, field, typed.text + added);
    else if (typed.text && inputType === "deleteContentBackward") {
      // Where the field shows "1234" for "1.234", its last digit is to go, and not to leave "1.23".
      readAnew(event, field, (typed.number.includes(".") ? typed.text : typed.number).slice(0, -1));
    }
  });
  document.addEventListener("keydown", ({ key, ctrlKey, metaKey }) => {
    if (ctrlKey || metaKey || LEAVING_KEYS.has(key)) typed = NOTHING;
  });
  for (const leaving of ["pointerdown", "focusout"]) document.addEventListener(leaving, () => (typed = NOTHING));

  function readAnew(event: InputEvent, field: HTMLInputElement, text: string): void {
    const number = readTypedNumber(text, thousandsSign);
    if (number === null) {
      event.preventDefault();
      return;
    }
    const isContinued = number.startsWith(typed.number);
    const inserted = (isContinued ? number.slice(typed.number.length) : number).replace(".", decimalSign);
    typed = { text, number };
    if (isContinued && inserted === event.data) return; // the browser does the same
    event.preventDefault();
    if (!isContinued) field.select();
    // As if it was typed: where the cursor is, and so that it can be undone.
    if (inserted) document.execCommand("insertText", false, inserted);
    else if (!isContinued) document.execCommand("delete");
  }
}

/**
 * Fields show numbers as the browser's language or the system's region has them, and only their selected text tells how.
 * The value comes first: in the page, Firefox would show it in the page's language, and ours has only two.
 */
function findDecimalSign(): string {
  const focused = document.activeElement;
  const field = el("input", { type: "number", step: "any", value: "0.5", style: "position: fixed" });
  document.body.append(field);
  field.select();
  const text = getSelection()?.toString() || Intl.NumberFormat().format(0.5);
  field.remove();
  if (focused instanceof HTMLElement) focused.focus();
  return text.includes(",") ? "," : ".";
}

/** They bring the whole number, with a point in every language. */
function isFromArrows({ inputType, data }: InputEvent): boolean {
  return inputType === "insertText" && /^-?[\d.]{2,}$/.test(data ?? "");
}

export function isNumberField(target: EventTarget | null): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.type === "number";
}
