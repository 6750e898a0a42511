import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { builtFolder } from "../../../server/files/built.ts";

interface PageScriptOptions {
  /** Where the script runs. */
  origin: string;
  /** The path of the window's own script. */
  windowScript: string;
  /** The function that the browser has put into the page for us. */
  bindingName: string;
  settings: { handledChannels: readonly string[]; receiverName: string; syncPath: string };
}

const toolkitScript = fileURLToPath(new URL("desktop/toolkit/browser/page/page-toolkit.js", builtFolder));

/** What runs in every frame before the scripts of its document. Only the main frame of the origin keeps a way to the desktop. */
export function createPageScript({ origin, windowScript, bindingName, settings }: PageScriptOptions): string {
  const binding = `globalThis[${JSON.stringify(bindingName)}]`;
  return `(() => {
    "use strict";
    const sendToDesktop = ${binding};
    delete ${binding};
    if (globalThis !== globalThis.top || globalThis.origin !== ${JSON.stringify(origin)}) return;
    const pageSettings = ${JSON.stringify(settings)};
    const runWindowScript = (desktopToolkit) => {
      ${readFileSync(windowScript, "utf8")}
    };
    ${readFileSync(toolkitScript, "utf8")}
  })();`;
}
