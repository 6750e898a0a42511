import { writeSync } from "node:fs";
import { relative } from "node:path";
import { canonicalDesktopTarget } from "../desktop-targets.ts";
import type { DesktopPlatform } from "../toolkit/platform.ts";
import { classifyStartupError, startupDiagnosticLine, unusableFolderSetting } from "./startup-diagnostic.ts";

interface FailureReportOptions {
  platform: DesktopPlatform;
  /** The data folder as configured: an absolute path. */
  data: string;
  mt: (key: string) => string;
}

/** Tells why the program can't start: one line on standard error, and a dialog. Ends when the user has closed it. */
export async function reportStartupFailure(
  error: unknown,
  stage: string,
  { platform: { dialogs, shell }, data, mt }: FailureReportOptions,
): Promise<void> {
  const diagnostic = classifyStartupError(error, stage);
  const { category, code } = diagnostic;
  const line = startupDiagnosticLine(error, stage);
  writeToStandardError(line);

  if (!category.startsWith("DB_")) {
    const content = [mt("startupIdentityError"), mt(`startup_${category}`), `${diagnostic.stage} / ${code}`];
    if (category === "PORT_OCCUPIED") content.push(mt("startupPortAdvice")); // mostly an earlier version, after an update
    const setting = unusableFolderSetting(error);
    if (setting) content.push(`${mt("startupFolderSetting")} ${setting}`);
    return dialogs.error(mt("startupIdentityTitle"), content.join("\n"));
  }

  const title = mt(`startup_${category}_title`);
  const box = { title, message: title, detail: mt(`startup_${category}`), defaultId: 0, cancelId: 0 };
  const folder = canonicalDataFolder(data);
  const openData = folder ? [mt("startupOpenData")] : [];
  const buttons = [mt("startupClose"), mt("startupViewDiagnostic"), ...openData];
  const pressed = await dialogs.message(null, { ...box, type: "error", buttons });
  if (pressed === 1) {
    const message = mt("startupViewDiagnostic");
    await dialogs.message(null, {
      ...box,
      type: "info",
      message,
      detail: line.trimEnd(),
      buttons: buttons.slice(0, 1),
    });
  }
  if (pressed === 2 && folder && canonicalDataFolder(data) === folder) await shell.openPath(folder);
}

function writeToStandardError(line: string): void {
  try {
    writeSync(process.stderr.fd, line);
  } catch {
    // Nobody reads it; the dialog says the same.
  }
}

/** Null for a folder that is missing, or reached through a link: what would open isn't what the user configured. */
function canonicalDataFolder(configured: string): string | null {
  try {
    const canonical = canonicalDesktopTarget(configured, "directory");
    return relative(configured, canonical) === "" ? canonical : null;
  } catch {
    return null;
  }
}
