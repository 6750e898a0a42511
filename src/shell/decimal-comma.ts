/** What may also be a number with a group of thousands. */
const GROUPED = /^-?[1-9]\d*\.\d{3}$/;
const FIRST_GROUP = /^-?\d{1,3}$/;
/** They leave the end of the field, or use its number. */
const LEAVING_KEYS = new Set(["ArrowLeft", "ArrowRight", "Home", "End", "Tab", "Enter", "ArrowUp", "ArrowDown"]);

/**
 * An English browser drops commas from number fields, also for people whose prices have them: "44,50" would become 4450.
 * So a comma becomes the point as soon as it is typed or pasted. Whether it parts thousands, as in 1,234, shows with the
 * third digit behind it, and a fourth one takes that back. The field never waits with this until it is left: some are saved
 * while one types, and a page can go at any time.
 *
 * In a German browser, comma and point change places: 1.234,50 would become 1.2345. A French one parts thousands by spaces,
 * so there 1.234 stays a fraction until a comma follows.
 */
export function acceptDecimalCommas(): void {
  const { format } = Intl.NumberFormat();
  const partsBySpaces = /\s/.test(format(12_345));
  /** The sign that fields take, as far as that is known. */
  let decimal = format(0.5).includes(",") ? "," : ".";
  /** The field in which it stands for the other sign, which may have parted thousands. */
  let undecided: HTMLInputElement | undefined;
  /** What was typed there, such as "1.234", while it holds 1234 and the cursor is still behind that. */
  let typed = "";
  /** Whether the browser hasn't dropped what was inserted last. */
  let isInserted = false;

  document.addEventListener("beforeinput", (event) => {
    const { target: field, inputType } = event;
    if (!isNumberField(field)) return;
    if (field.value !== typed.replace(".", "")) typed = ""; // the page has set another number
    const text = event.data?.normalize("NFKC"); // Chinese keyboards also have "１" and "，"
    // They bring the whole number, with a point in every language.
    const isFromArrows = inputType === "insertText" && /^-?[\d.]{2,}$/.test(event.data ?? "");
    if (typed && inputType === "deleteContentBackward") {
      event.preventDefault();
      takeBack(field);
      document.execCommand("delete");
    } else if (isFromArrows) {
      undecided = undefined;
    } else if (text && (typed || text !== event.data || /[.,]/.test(text))) {
      event.preventDefault();
      for (const part of text.trim().split(/([.,])/)) {
        takeBack(field);
        if (part === "." || part === ",") insertSeparator(field, part);
        else if (part) insert(part);
      }
    }
  });
  document.addEventListener("input", joinThousands, { capture: true });
  document.addEventListener("keydown", ({ key, ctrlKey, metaKey }) => {
    if (ctrlKey || metaKey || LEAVING_KEYS.has(key)) typed = "";
  });
  for (const leaving of ["pointerdown", "focusout"]) document.addEventListener(leaving, () => (typed = ""));
  document.addEventListener("focusout", () => (undecided = undefined)); // the page may put another number there

  function insertSeparator(field: HTMLInputElement, separator: string): void {
    const followsOther = field === undecided;
    const followsThousands = GROUPED.test(field.value) && (followsOther || separator !== decimal);
    // After 1.234 or 1234 a comma can only be the decimal one.
    const mayPartThousands = followsThousands ? followsOther : FIRST_GROUP.test(field.value);
    if (followsThousands) {
      const digits = field.value.replace(".", "");
      field.select();
      insert(digits);
    }
    insertDecimal();
    undecided = mayPartThousands && separator !== decimal ? field : undefined;
  }

  /**
   * Which sign a field takes depends on the region, too, on Windows and Macs: in Switzerland, a German browser wants points.
   * Both are dropped where there is one already.
   */
  function insertDecimal(): void {
    const taken = [decimal, decimal === "," ? "." : ","].find((sign) => {
      isInserted = false;
      insert(sign);
      return isInserted;
    });
    decimal = taken ?? decimal;
  }

  /** Before anybody else reads the field. */
  function joinThousands({ target: field }: Event): void {
    isInserted = true;
    if (partsBySpaces || !undecided || field !== undecided || !GROUPED.test(undecided.value)) return;
    typed = undecided.value;
    undecided.value = typed.replace(".", "");
  }

  function takeBack(field: HTMLInputElement): void {
    if (typed) field.value = typed;
    typed = "";
  }
}

/** As if it was typed: where the cursor is, and so that it can be undone. */
function insert(text: string): void {
  document.execCommand("insertText", false, text);
}

function isNumberField(target: EventTarget | null): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.type === "number";
}
