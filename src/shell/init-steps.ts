import { translate } from "./i18n.ts";
import { showToast } from "./toast.ts";

const REPORT_DURATION_MS = 8000;

const failedInitSteps: string[] = [];

/** Runs one initialiser; a failing one never keeps the others from starting. */
export function runInitStep(name: string, initialiser: () => unknown): void {
  try {
    initialiser();
  } catch (error) {
    failedInitSteps.push(name);
    console.error(`[Init] ${name} failed:`, error);
  }
}

/** Tells the user once which modules didn't start. */
export function reportFailedInitSteps(): void {
  if (failedInitSteps.length === 0) return;
  const names = failedInitSteps.join(", ");
  console.error("[Init] failed modules:", names);
  showToast(translate("main.initFailedToast", failedInitSteps.length, names), "error", REPORT_DURATION_MS);
}
