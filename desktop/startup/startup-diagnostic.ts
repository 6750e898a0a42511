import { FOLDER_SETTINGS } from "../../server/core/managed-folders.ts";

export type StartupStage = (typeof STARTUP_STAGES)[number];

/** What a failed start may tell about itself: fixed names only, so that no secret and no path can get out with it. */
interface StartupDiagnostic {
  stage: StartupStage | "UNKNOWN";
  category: StartupCategory;
  code: string;
}

type StartupCategory = keyof typeof STARTUP_CODES;

const STARTUP_STAGES = [
  "APP_READY",
  "ADMISSION",
  "DATA_DIRECTORY",
  "IPC_SETUP",
  "EXTENSIONS",
  "SERVER_IMPORT",
  "SERVER_IDENTITY",
  "WATCH_FOLDERS",
  "WINDOW",
  "TRAY",
  "UPDATER",
] as const;

const STARTUP_CODES = {
  BUILD: [
    "BUILD_ASSET_SET_MISMATCH",
    "BUILD_BYTE_LIMIT",
    "BUILD_DEPTH_LIMIT",
    "BUILD_DIGEST_INVALID",
    "BUILD_DIRECTORY_INVALID",
    "BUILD_DUPLICATE_PATH",
    "BUILD_FILE_CHANGED",
    "BUILD_FILE_INVALID",
    "BUILD_FILE_LIMIT",
    "BUILD_FILE_MISMATCH",
    "BUILD_IDENTITY_INVALID",
    "BUILD_INDEX_MISSING",
    "BUILD_MANIFEST_LIMIT",
    "BUILD_MANIFEST_MISMATCH",
    "BUILD_MAP_INVALID",
    "BUILD_PACKAGE_INVALID",
    "BUILD_PATH_ESCAPE",
    "BUILD_PATH_INVALID",
    "BUILD_REPARSE",
    "BUILD_RUNTIME_MISSING",
    "BUILD_SCOPE_UNSUPPORTED",
    "BUILD_SOURCE_MISMATCH",
    "DESKTOP_BUILD_INVALID",
  ],
  IDENTITY: [
    "DESKTOP_CHALLENGE_INVALID",
    "DESKTOP_IDENTITY_MISMATCH",
    "DESKTOP_IDENTITY_OVERSIZE",
    "DESKTOP_IDENTITY_STATUS",
    "DESKTOP_IDENTITY_TIMEOUT",
    "DESKTOP_IDENTITY_TRUNCATED",
    "DESKTOP_SESSION_ALREADY_STARTED",
  ],
  PORT_OCCUPIED: ["DESKTOP_PORT_OCCUPIED"],
  PORT_UNKNOWN: ["DESKTOP_PORT_UNKNOWN"],
  ENVIRONMENT: ["DESKTOP_ENVIRONMENT_UNVERIFIED"],
  SINGLE_INSTANCE: ["DESKTOP_SINGLE_INSTANCE_REJECTED"],
  SETTINGS_UNREADABLE: ["ERR_SETTINGS_UNREADABLE"],
  DB_NEWER_THAN_APP: ["ERR_DB_NEWER_THAN_APP"],
  DB_INTEGRITY_FAILED: ["ERR_DB_INTEGRITY_CHECK"],
  DB_BACKUP_FAILED: ["ERR_DB_BACKUP_FAILED"],
  OTHER_STARTUP: ["ENOENT", "EACCES", "EPERM", "ENOSPC", "EADDRINUSE", "ECONNREFUSED"],
} as const;

const CATEGORIES = new Map<unknown, StartupCategory>(
  Object.entries(STARTUP_CODES).flatMap(([category, codes]) =>
    codes.map((code) => [code, category as StartupCategory] as const),
  ),
);

/** Never fails, whatever was thrown. */
export function classifyStartupError(error: unknown, stage: string): StartupDiagnostic {
  const code = [ownText(error, "code"), ownText(error, "message")].find((text) => CATEGORIES.has(text));
  return Object.freeze({
    stage: STARTUP_STAGES.find((known) => known === stage) ?? "UNKNOWN",
    category: CATEGORIES.get(code) ?? "OTHER_STARTUP",
    code: code ?? "UNKNOWN",
  });
}

/** The one line that a failed start leaves behind. */
export function startupDiagnosticLine(error: unknown, stage: string): string {
  return `${JSON.stringify(classifyStartupError(error, stage))}\n`;
}

/** The setting that names a folder which can't be used, if the start has failed with that. */
export function unusableFolderSetting(error: unknown): string | undefined {
  const setting = ownText(error, "setting");
  return FOLDER_SETTINGS.find((known) => known === setting);
}

/** Looks at stored members only: a computed one would run somebody's code. */
function ownText(error: unknown, name: string): string | undefined {
  try {
    const value = Object.getOwnPropertyDescriptor(error, name)?.value;
    return typeof value === "string" ? value : undefined;
  } catch {
    return undefined; // nothing was thrown, or something that lets nobody look
  }
}
