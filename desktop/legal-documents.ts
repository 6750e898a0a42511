import { fileURLToPath } from "node:url";
import type { LegalDocument } from "../common/desktop-records.ts";
import { builtFolder } from "../server/files/built.ts";
import type { DesktopContext } from "./desktop-context.ts";

const DOCUMENTS: Record<LegalDocument, string> = {
  privacy: "PRIVACY.md",
  license: "LICENSE",
  support: "SUPPORT.md",
  localData: "LOCAL-DATA.md",
};

/** Opens what the build has put together for its users to read. The page gets an error text, empty when all went well. */
export function setupLegalIPC({ platform, messages }: Pick<DesktopContext, "platform" | "messages">): void {
  messages.onRequest("open-licenses", () => open("licenses"));
  messages.onRequest("open-legal-document", (_from, documentId) => {
    const id = String(documentId);
    return Object.hasOwn(DOCUMENTS, id) ? open(`legal/${DOCUMENTS[id as LegalDocument]}`) : "Unknown legal document";
  });

  function open(path: string): Promise<string> {
    return platform.shell.openPath(fileURLToPath(new URL(path, builtFolder))).then(
      () => "",
      (error) => error.message,
    );
  }
}
