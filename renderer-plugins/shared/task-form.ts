import { el } from "./element.ts";
import { keepTabInside } from "./modal-layer.ts";

/** A labelled control. The label, and the texts of a choice, are keys of texts; a sign stands for itself. */
export type FormField = { label: string } & (
  | { kind: "lines"; rows: number }
  | { kind: "text"; value?: string }
  | { kind: "choice"; value: string; choices: Readonly<Record<string, string>> }
  | { kind: "number"; value: number; min: number; max: number }
  | { kind: "color"; value: string }
);

interface TaskForm<FieldName extends string> {
  texts: { title: string; subtitle: string; close: string; submit: string };
  fields: Readonly<Record<FieldName, FormField>>;
  translate(key: string): string;
  /** Answers what is wrong; null when all is done, and the form closes. */
  submit(values: Readonly<Record<FieldName, string>>): Promise<string | null>;
  /** For what went wrong after the user has closed the form. */
  reportLate(failure: string): void;
}

type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** Covers the page with a form, which only its own buttons close. Answers how to close it from outside. */
export function openTaskForm<FieldName extends string>(options: TaskForm<FieldName>): () => void {
  const { texts, fields, translate, submit, reportLate } = options;
  const focusedBefore = document.activeElement as HTMLElement | null;
  const rows = Object.entries<FormField>(fields).map(([name, field]) => createRow(name, field, translate));
  const failure = el("p", { className: "tone-danger", role: "alert", style: "padding: 0 var(--s-7)" });
  const closeButton = el("button", { type: "button", className: "btn" }, texts.close);
  const submitButton = el("button", { type: "submit", className: "btn btn-primary" }, texts.submit);
  const title = el("h2", { id: "plugin-task-form-title" }, texts.title);
  const subtitle = texts.subtitle ? [el("p", { className: "hint" }, texts.subtitle)] : [];
  const form = el(
    "form",
    { style: "display: contents" },
    el("div", { className: "dialog-head" }, el("div", {}, title, ...subtitle)),
    el("div", { className: "dialog-body", style: "overflow: hidden auto" }, ...rows.map(({ row }) => row)),
    failure,
    el("div", { className: "dialog-foot" }, closeButton, submitButton),
  );
  const dialog = el("div", { className: "dialog", role: "dialog", style: "width: min(560px, 92vw)" }, form);
  dialog.setAttribute("aria-modal", "true"); // the page's shortcuts rest while such an element is there
  dialog.setAttribute("aria-labelledby", title.id);
  // The page knows the id, and takes away a web page that would cover it.
  const overlay = el("div", { id: "plugin-task-form", className: "overlay" }, dialog);

  let isSending = false;
  closeButton.addEventListener("click", close);
  form.addEventListener("submit", send);
  keepTabInside(overlay);
  document.body.append(overlay);
  rows[0]?.control.focus();
  return close;

  function close(): void {
    if (!overlay.isConnected) return;
    overlay.remove();
    focusedBefore?.focus();
  }

  async function send(event: Event): Promise<void> {
    event.preventDefault();
    if (isSending) return; // a double click is one task
    isSending = true;
    failure.textContent = "";
    const values = Object.fromEntries(rows.map(({ control }) => [control.name, control.value]));
    const problem = await submit(values as Record<FieldName, string>);
    isSending = false;
    if (problem === null) close();
    else if (overlay.isConnected) failure.textContent = problem;
    else reportLate(problem);
  }
}

function createRow(name: string, field: FormField, translate: (key: string) => string) {
  const control = createControl(field, translate);
  control.name = name;
  const isChoice = field.kind === "choice";
  if (!isChoice) control.className = "field";
  const arrow = () => el("i", { ariaHidden: "true" }, "▾");
  const shown = isChoice ? el("span", { className: "select boxed" }, control, arrow()) : control;
  return { control, row: el("label", { className: "form-row" }, translate(field.label), shown) };
}

function createControl(field: FormField, translate: (key: string) => string): Control {
  if (field.kind === "lines") return el("textarea", { rows: field.rows });
  if (field.kind === "choice") {
    const options = Object.entries(field.choices).map(([value, text]) => el("option", { value }, translate(text)));
    const select = el("select", {}, ...options);
    select.value = field.value;
    return select;
  }
  const { kind, label: _, ...properties } = field;
  const texts = Object.entries(properties).map(([name, value]) => [name, String(value)]);
  return el("input", { type: kind, autocomplete: "off", ...Object.fromEntries(texts) });
}
