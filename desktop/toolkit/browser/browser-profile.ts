import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const PREFERENCES = {
  // It would be drawn over the pages, since the windows have no bar for it.
  download_bubble: { partial_view_enabled: false },
  // It would ask to keep passwords, and has no safe place for them here.
  credentials_enable_service: false,
  // It would fetch a dictionary from its maker. While the older member names a language, the empty list counts as unset.
  spellcheck: { dictionaries: [], dictionary: "" },
};

/** Makes the folder in which a browser keeps logins and settings. It takes our preferences only before its first start. */
export function prepareProfile(profile: string): void {
  const preferences = join(profile, "Default", "Preferences");
  if (existsSync(preferences)) return;
  mkdirSync(join(profile, "Default"), { recursive: true });
  writeFileSync(preferences, JSON.stringify(PREFERENCES));
}
