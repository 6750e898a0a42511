import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { SmartRule } from "../../shell/assets/library-records.ts";
import { byId, el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { createPageDialog, disableDuring } from "../../shell/overlays/page-dialog.ts";
import { bindSeriesPanel } from "./series-detection.ts";

const SMART_VIEW_COLOR = "#7c3aed";
const DEFAULT_RULE: SmartRule = { field: "tag", op: "has", value: "" };

const FIELDS = {
  tag: "smartFolders.fieldTag",
  source: "smartFolders.fieldSource",
  rating: "smartFolders.fieldRating",
  addedAfter: "smartFolders.fieldAddedAfter",
  addedBefore: "smartFolders.fieldAddedBefore",
  hasFiles: "smartFolders.fieldHasFiles",
} as const;

/** Any other operator would leave nothing out; the fields that aren't named here have only one meaning. */
const FITTING_OPERATORS: Readonly<Record<string, readonly [string, ...string[]]>> = {
  tag: ["has", "not"],
  rating: ["eq", "gte", "lte"],
};

let app: Pick<AppContext, "fetchModels" | "getCollections"> = standBy;
let dialog: ReturnType<typeof createPageDialog> | null = null;
/** The smart view whose rules are edited; none while a new one is made. */
let editedId: string | null = null;

export function initSmartFolders(given: typeof app): void {
  app = given;
  const overlay = byId("smart-modal-overlay");
  if (overlay) dialog = createPageDialog(overlay, { asksBeforeLeaving: true });
  byId("sidebar-add-smart-btn")?.addEventListener("click", () => openSmartFolderEditor());
  byId("smart-add-rule-btn")?.addEventListener("click", () => addRule(DEFAULT_RULE).querySelector("select")?.focus());
  byId("smart-cancel-btn")?.addEventListener("click", () => dialog?.close());
  const save = byId<HTMLButtonElement>("smart-save-btn");
  save?.addEventListener("click", () => void disableDuring(save, saveSmartFolder));
  bindSeriesPanel(app);
}

/** Opens the rules of a smart view, or those of a new one. */
export function openSmartFolderEditor(id: string | null = null): void {
  const title = byId("smart-modal-title");
  const name = nameInput();
  if (!title || !name) return;
  const view = app.getCollections().find((collection) => collection.id === id);
  editedId = id;
  title.textContent = translate(id ? "smartFolders.editTitle" : "smartFolders.newTitle");
  name.value = view?.name ?? "";
  byId("smart-rules-list")?.replaceChildren();
  for (const rule of id ? (view?.rules ?? []) : [DEFAULT_RULE]) addRule(rule);
  dialog?.open(name);
}

export async function saveSmartFolder(): Promise<void> {
  const name = nameInput()?.value.trim();
  if (!name) {
    nameInput()?.focus();
    return;
  }
  const rules = readRules();
  const close = dialog?.closeLater();
  if (editedId) await apiClient.patch(`/api/collections/${encodeURIComponent(editedId)}`, { name, rules });
  else await apiClient.post("/api/collections", { name, color: SMART_VIEW_COLOR, type: "smart", rules });
  close?.();
  await app.fetchModels();
}

function addRule({ field, op, value }: SmartRule): HTMLElement {
  const operators = {
    has: translate("smartFolders.opHas"),
    not: translate("smartFolders.opNot"),
    eq: translate("smartFolders.opEq"),
    gte: "≥",
    lte: "≤",
  };
  const fields = Object.fromEntries(Object.entries(FIELDS).map(([name, textKey]) => [name, translate(textKey)]));
  const remove = el(
    "button",
    { type: "button", className: "icon-btn", title: translate("smartFolders.removeRule") },
    icon("x"),
  );
  const fieldChoice = choice(translate("smartFolders.field"), fields, field);
  const row = el(
    "div",
    { className: "rule-row" },
    fieldChoice,
    choice(translate("smartFolders.operator"), operators, op),
    valueControl(field, value),
    remove,
  );
  fieldChoice.addEventListener("change", () => fitToField(row));
  remove.addEventListener("click", () => {
    row.remove();
    byId("smart-add-rule-btn")?.focus(); // else the focus would leave the dialog
  });
  byId("smart-rules-list")?.append(row);
  return row;
}

/** Lets the rest of a row follow the field that was chosen in it: no rating contains another, and a date is no text. */
function fitToField(row: HTMLElement): void {
  const [field, operator, value] = controlsOf(row);
  const fitting = FITTING_OPERATORS[field.value];
  if (fitting && !fitting.includes(operator.value)) operator.value = fitting[0];
  row.children[2]!.replaceWith(valueControl(field.value, ""));
  const [, , newValue] = controlsOf(row);
  if (newValue.type === value.type) newValue.value = value.value;
}

function valueControl(field: string, value: string): HTMLElement {
  const label = translate("smartFolders.valuePlaceholder");
  if (field === "hasFiles") {
    const answers = { true: translate("detail.yes"), false: translate("detail.no") };
    return choice(label, answers, value === "false" ? value : "true");
  }
  const isDate = field === "addedAfter" || field === "addedBefore";
  return el("input", {
    className: "field",
    type: isDate ? "date" : "text",
    autocomplete: "off",
    value: isDate ? dayOf(value) : value,
    placeholder: label,
    "aria-label": label,
  });
}

/** A date in any form, as date fields have it. What names no time zone is a day, and stays that day. */
function dayOf(date: string): string {
  const time = [Date.parse(`${date} UTC`), Date.parse(date)].find((found) => !Number.isNaN(found));
  return time === undefined ? "" : new Date(time).toISOString().slice(0, 10);
}

function choice(label: string, options: Readonly<Record<string, string>>, chosen: string): HTMLElement {
  const entries = Object.entries(options).map(([value, text]) => el("option", { value }, text));
  const select = el("select", { "aria-label": label }, ...entries);
  select.value = chosen;
  return el("span", { className: "select boxed" }, select, icon("chevron-down", 14));
}

function readRules(): SmartRule[] {
  return [...document.querySelectorAll("#smart-rules-list .rule-row")].map((row) => {
    const [field, op, value] = controlsOf(row);
    return { field: field.value, op: op.value, value: value.value.trim() };
  });
}

type Control = HTMLInputElement | HTMLSelectElement;

function controlsOf(row: Element): [field: Control, operator: Control, value: Control] {
  return [...row.querySelectorAll<Control>("select, input")] as [Control, Control, Control];
}

function nameInput(): HTMLInputElement | null {
  return byId<HTMLInputElement>("smart-name-input");
}
