import { el } from "./element.ts";

/** Background by kind, under white text; any other kind keeps the stylesheet's colours. */
const TOAST_COLORS: Readonly<Record<string, string>> = {
  error: "var(--toast-error)",
  success: "var(--toast-success)",
  warning: "var(--toast-warning)",
};
export type ToastKind = "info" | "success" | "warning" | "error";

const DEFAULT_DURATION_MS = 2500;
const FADE_MS = 300;

let toast: HTMLElement | null = null;
let nextStep: ReturnType<typeof setTimeout> | undefined;

/** Shows one short notice in the place of the last; a duration of 0 keeps it until the next. */
export function showToast(message: string, kind: ToastKind | number = "info", durationMs = DEFAULT_DURATION_MS): void {
  if (typeof kind === "number") {
    showToast(message, "info", kind);
    return;
  }
  clearTimeout(nextStep);
  const line = toastElement();
  const color = Object.hasOwn(TOAST_COLORS, kind) ? TOAST_COLORS[kind] : undefined;
  line.textContent = message;
  line.style.background = color ?? "";
  line.style.color = color ? "var(--on-fill)" : "";
  line.style.opacity = "1";
  line.hidden = false;
  const shownForMs = Number.isFinite(durationMs) ? durationMs : DEFAULT_DURATION_MS;
  if (shownForMs !== 0) nextStep = setTimeout(() => fade(line), shownForMs);
}

function fade(line: HTMLElement): void {
  line.style.opacity = "0";
  nextStep = setTimeout(() => {
    line.hidden = true;
  }, FADE_MS);
}

function toastElement(): HTMLElement {
  toast ??= el("div", { id: "app-toast", role: "status" });
  if (!toast.isConnected) document.body.append(toast);
  return toast;
}
