import { ApiError, apiClient } from "../shell/api.ts";
import { byId, setText } from "../shell/element.ts";
import { failureReason } from "../shell/failure-reason.ts";
import { onLanguageChanged, translate } from "../shell/i18n.ts";
import { showToast } from "../shell/toast.ts";

type Tone = "ok" | "danger";

/** What the pane says, each as a function, so that a change of the language can say it again. */
let folderLine = () => "";
let message: { text: () => string; tone: Tone } = { text: () => "", tone: "ok" };

/** Binds the pane that moves the folder with the assets' files; the server looks at it when it starts. */
export function initStoragePane(): void {
  byId("settings-save-path-btn")?.addEventListener("click", () => void saveFolder());
  onLanguageChanged(showTexts);
}

/** Shows where the files lie now. */
export function showStorageFolder(folder: string): void {
  folderLine = () => translate("settings.currentStorageDirPrefix", folder);
  const input = folderInput();
  if (input) input.value = "";
  showTexts();
}

async function saveFolder(): Promise<void> {
  const folder = folderInput()?.value.trim();
  if (!folder) {
    say(() => translate("settings.enterPath"), "danger");
    folderInput()?.focus();
    return;
  }
  try {
    await apiClient.post("/api/settings", { downloadsDir: folder });
    folderLine = () => translate("settings.newDirPrefix", folder);
    say(() => translate("settings.savedRestartHint"), "ok");
  } catch (error) {
    if (error instanceof ApiError && error.code === "STORAGE_FOLDER_UNSUITABLE") {
      say(() => translate("settings.storageFolderUnsuitable"), "danger");
      return;
    }
    say(() => translate("settings.saveFailed"), "danger");
    showToast(failureReason(error), "error"); // the server knows what is wrong with the folder
  }
}

function say(text: () => string, tone: Tone): void {
  message = { text, tone };
  showTexts();
}

function showTexts(): void {
  const line = byId("settings-path-msg");
  setText("settings-current-dir", folderLine());
  if (!line) return;
  line.textContent = message.text();
  line.className = `tone-${message.tone}`;
}

function folderInput(): HTMLInputElement | null {
  return byId<HTMLInputElement>("settings-dir-input");
}
