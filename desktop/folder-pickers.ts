import type { DesktopContext } from "./desktop-context.ts";
import type { TargetPurpose } from "./file-grants.ts";
import type { Sender } from "./toolkit/platform.ts";

type Context = Pick<DesktopContext, "platform" | "messages" | "grants" | "mainWindow" | "isTrustedAppRenderer" | "mt">;

interface Picker {
  title: string;
  pick: "folder" | "folders";
  /** What the page may have done with the chosen folders for a while, without a question. */
  purposes: readonly TargetPurpose[];
}

const ALL_USES: readonly TargetPurpose[] = ["model", "show", "drag", "archive"];

/** Lets the user choose folders for the page. */
export function setupFolderPickers({
  platform,
  messages,
  grants,
  mainWindow,
  isTrustedAppRenderer,
  mt,
}: Context): void {
  messages.onRequest("show-folder-dialog", (from) =>
    chooseOne(from, { title: "dialogChoosePluginFolder", pick: "folder", purposes: ["extension"] }),
  );
  messages.onRequest("show-relink-folder-dialog", (from) =>
    chooseOne(from, { title: "dialogChooseRelinkFolder", pick: "folder", purposes: ALL_USES }),
  );
  messages.onRequest("show-multi-folder-dialog", (from) =>
    choose(from, { title: "dialogChooseImportFolder", pick: "folders", purposes: ALL_USES }),
  );

  async function chooseOne(from: Sender, picker: Picker): Promise<string | null> {
    const [chosen = null] = await choose(from, picker);
    return chosen;
  }

  async function choose(from: Sender, { title, pick, purposes }: Picker): Promise<string[]> {
    const chosen = await platform.dialogs.open(mainWindow(), { title: mt(title), pick });
    if (!isTrustedAppRenderer(from)) return []; // the page was left meanwhile
    for (const folder of chosen) grants.grantDesktopSelection(from, folder, purposes);
    return chosen;
  }
}
