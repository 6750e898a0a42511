/** What may also be a number with a group of thousands. */
const GROUPED = /^-?[1-9]\d*\.\d{3}$/;
/** They use the number before the field is left. */
const SETTLING_KEYS = new Set(["Enter", "ArrowUp", "ArrowDown"]);

/**
 * An English browser drops commas from number fields, also for people whose prices have them: "44,50" would become 4450.
 * So a comma becomes the point as soon as it is typed or pasted: some fields are saved before they are left. Whether it
 * parted thousands, as in 1,234, shows when another separator follows, or when the field is left.
 */
export function acceptDecimalCommas(): void {
  const takesCommas = Intl.NumberFormat().format(0.5).includes(",");
  if (takesCommas) return;
  /** The field whose point was a comma that may have parted thousands. */
  let undecided: HTMLInputElement | undefined;
  document.addEventListener("beforeinput", (event) => {
    const { target: field, data } = event;
    if (!isNumberField(field) || !data) return;
    if (data.includes(",") || (data === "." && field === undecided)) {
      event.preventDefault();
      for (const part of data.trim().split(/([.,])/)) {
        if (part === "." || part === ",") insertSeparator(field, part);
        else if (part) insert(part);
      }
    } else if (data.includes(".")) {
      undecided = undefined; // another number has come, pasted or from the field's arrows
    }
  });
  document.addEventListener("change", settle, { capture: true });
  document.addEventListener("focusout", settle, { capture: true }); // there is no change when the text is the former one
  window.addEventListener("pagehide", () => undecided && settle({ target: undecided }));
  document.addEventListener("keydown", (event) => SETTLING_KEYS.has(event.key) && settle(event), { capture: true });

  function insertSeparator(field: HTMLInputElement, separator: string): void {
    const followsComma = field === undecided;
    const followsThousands = GROUPED.test(field.value) && (followsComma || separator === ",");
    if (followsThousands) {
      const digits = field.value.replace(".", "");
      field.select();
      insert(`${digits}.`);
    } else {
      insert("."); // the browser drops it where another one stays
    }
    // After 1.234 a comma can only be the decimal one.
    undecided = separator === "," && (followsComma || !followsThousands) ? field : undefined;
  }

  function settle({ target }: Pick<Event, "target">): void {
    if (!undecided || undecided !== target) return;
    const field = undecided;
    undecided = undefined;
    if (!GROUPED.test(field.value)) return;
    field.value = field.value.replace(".", "");
    field.dispatchEvent(new Event("input", { bubbles: true }));
  }
}

/** As if it was typed: where the cursor is, and so that it can be undone. */
function insert(text: string): void {
  document.execCommand("insertText", false, text);
}

function isNumberField(target: EventTarget | null): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.type === "number";
}
