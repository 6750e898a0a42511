import { readFileSync } from "node:fs";
import { builtFolder } from "../files/built.ts";

/** The name and version under which this program is known to its user. */
export const APP_INFO: Readonly<{ name: string; version: string }> = readPackage();

/** Whether a version comes before the one that it is named after, such as "1.2.0-beta.3". */
export function isBetaBuild(version: string): boolean {
  return /-(alpha|beta|rc)([.-]|$)/i.test(version);
}

function readPackage() {
  try {
    const description = JSON.parse(readFileSync(new URL("../package.json", builtFolder), "utf8"));
    return { name: description.productName || "Plivora", version: description.version || "0.0.0" };
  } catch {
    return { name: "Plivora", version: "0.0.0" };
  }
}
