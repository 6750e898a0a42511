import { apiClient } from "../../shell/api.ts";
import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { confirmDialog } from "../../shell/overlays/dialogs.ts";
import { showToast } from "../../shell/toast.ts";

const SHOWN_ID_LENGTH = 8;
/** The day of an ISO time. */
const DATE_LENGTH = 10;

interface Duplicates {
  total: number;
  duplicates: { count: number; models: { id: string; name: string; addedAt?: string | null }[] }[];
}

/** Looks for assets that came from the same place more than once, and lists them. */
export async function checkDuplicates(): Promise<void> {
  const button = byId<HTMLButtonElement>("dup-check-btn");
  const found = await whileChecking(button, () => apiClient.get<Duplicates>("/api/duplicates"));
  showBadge(found.total);
  if (found.total === 0) {
    showToast(translate("dupNone"), "success");
    return;
  }
  await confirmDialog(describeDuplicates(found), {
    title: translate("viewUi.duplicateResultsTitle"),
    confirmText: translate("viewUi.okBtn"),
    cancelText: translate("agentInbox.close"),
  });
}

function describeDuplicates({ total, duplicates }: Duplicates): string {
  const groups = duplicates.map(({ count, models }) => {
    const members = models.map(
      ({ id, addedAt }) => `  · ${id.slice(0, SHOWN_ID_LENGTH)}  ${(addedAt ?? "").slice(0, DATE_LENGTH)}\n`,
    );
    return translate("viewUi.duplicateGroupLine", models[0]?.name ?? "", count) + members.join("");
  });
  return translate("viewUi.duplicatesFoundMsg", duplicates.length, total) + groups.join("");
}

async function whileChecking<Answer>(button: HTMLButtonElement | null, ask: () => Promise<Answer>): Promise<Answer> {
  const label = button?.querySelector<HTMLElement>(".label");
  if (!button || !label) return ask();
  const say = (key: "dupChecking" | "html.dupCheckBtn") => {
    label.dataset.i18n = key;
    label.textContent = translate(key);
  };
  button.disabled = true;
  say("dupChecking");
  try {
    return await ask();
  } finally {
    button.disabled = false;
    say("html.dupCheckBtn");
  }
}

function showBadge(total: number): void {
  const badge = byId("dup-badge");
  if (!badge) return;
  badge.textContent = translate("dupBadge", total);
  badge.hidden = total === 0;
}
