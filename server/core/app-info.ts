import { readFileSync } from "node:fs";
import { builtFolder } from "../files/built.ts";

/** The name and version under which this program is known to its user. */
export const APP_INFO: Readonly<{ name: string; version: string }> = readPackage();

function readPackage() {
  try {
    const description = JSON.parse(readFileSync(new URL("../package.json", builtFolder), "utf8"));
    return { name: description.productName || "Plivora", version: description.version || "0.0.0" };
  } catch {
    return { name: "Plivora", version: "0.0.0" };
  }
}
