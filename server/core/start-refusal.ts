import { join } from "node:path";

interface Refusal {
  /** In the data folder; empty for the folder itself. */
  file: string;
  en: string;
  zh: string;
}

const LIBRARY = "plivora.db";
const OLD_LIBRARY: Refusal = {
  file: "db.json",
  en: "is not a whole library of an earlier release. Mend it, or move it away to start without it.",
  zh: "不是早期版本的完整模型库。请修复它，或将它移走后再启动。",
};

/** By the code of the refusal, which is all that the window goes by. */
const REFUSALS: Record<string, Refusal> = {
  DESKTOP_SINGLE_INSTANCE_REJECTED: {
    file: "",
    en: "is in use by another Plivora. End that one, or name another folder in PLIVORA_DATA_DIR.",
    zh: "正被另一个 Plivora 使用。请结束它，或在 PLIVORA_DATA_DIR 中指定其他文件夹。",
  },
  ERR_DB_INTEGRITY_CHECK: {
    file: LIBRARY,
    en: "is damaged or was emptied. Keep a copy of the whole folder, then put a backup in its place.",
    zh: "已损坏或被清空。请先保留整个文件夹的副本，再用备份替换它。",
  },
  ERR_DB_NEWER_THAN_APP: {
    file: LIBRARY,
    en: "was written by a newer Plivora. Start that version or a later one.",
    zh: "由更新版本的 Plivora 写入。请启动该版本或更高版本。",
  },
  ERR_DB_SCHEMA_VERSION_INVALID: {
    file: LIBRARY,
    en: "doesn't say which version of Plivora has written it. Put a backup in its place.",
    zh: "没有注明由哪个版本的 Plivora 写入。请用备份替换它。",
  },
  ERR_DB_BACKUP_FAILED: {
    file: LIBRARY,
    en: "has to be upgraded, but could not be copied first. Check the free space, and whether backups can be written.",
    zh: "需要升级，但未能先行备份。请检查可用空间，以及备份文件夹是否可写。",
  },
  ERR_DB_CHANGED_DURING_STARTUP: {
    file: LIBRARY,
    en: "was changed by another program just before its upgrade. Start again.",
    zh: "在升级前被其他程序更改。请重新启动。",
  },
  ERR_DB_LEGACY_FORMAT: OLD_LIBRARY,
  ERR_DB_LEGACY_MODEL_ID: OLD_LIBRARY,
  ERR_DB_LEGACY_COLLECTION_ID: OLD_LIBRARY,
};

const TEXTS = {
  en: {
    stopped: "Plivora can't start: ",
    backups: " Backups lie in ",
    portTaken:
      "Another program uses this port, perhaps a Plivora that still runs. End it, or name another port in PORT.",
  },
  zh: {
    stopped: "Plivora 无法启动：",
    backups: "备份位于 ",
    portTaken: "此端口正被其他程序使用，可能是仍在运行的 Plivora。请结束它，或在 PORT 中指定其他端口。",
  },
};

/** What to do about a folder that can't be used, before the name of its setting. The window says it, too. */
export const FOLDER_SETTING_ADVICE = {
  en: 'In config.json, this setting names a folder that can\'t be used. If it lies on another disk, connect that first; if it is gone for good, put "" there:',
  zh: 'config.json 中此设置指定的文件夹无法使用。如果该文件夹位于其他磁盘，请先连接该磁盘；如果它已不复存在，请将此设置改为 ""：',
};

/** Says in the terminal what a start was refused for. Null for a failure that nobody foresaw: its stack tells more. */
export function explainRefusal(error: unknown, dataDir: string): string | null {
  const language = Intl.DateTimeFormat().resolvedOptions().locale.startsWith("zh") ? "zh" : "en";
  const { stopped, backups, portTaken } = TEXTS[language];
  const { code, message, setting } = error as NodeJS.ErrnoException & { setting?: string | null };
  const refusal = REFUSALS[code ?? message];
  if (refusal) {
    const reason = `${stopped}${join(dataDir, refusal.file)} ${refusal[language]}`;
    return refusal.file ? `${reason}${backups}${join(dataDir, "backups")}` : reason;
  }
  if (code?.startsWith("SQLITE_")) return `${stopped}${join(dataDir, LIBRARY)}: ${message}`;
  if (code === "EADDRINUSE") return `${stopped}${message}\n${portTaken}`;
  if (setting) return `${stopped}${message}\n${FOLDER_SETTING_ADVICE[language]} ${setting}`;
  return code ? `${stopped}${message}` : null;
}
