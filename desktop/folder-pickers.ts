import { basename, dirname } from "node:path";
import type { DesktopContext } from "./desktop-context.ts";
import type { TargetPurpose } from "./file-grants.ts";
import type { Picker, Sender } from "./toolkit/platform.ts";

type Context = Pick<DesktopContext, "platform" | "messages" | "grants" | "mainWindow" | "isTrustedAppRenderer" | "mt">;

interface PagePicker extends Picker {
  /** What the page may have done with the chosen for a while, without a question. */
  purposes: readonly TargetPurpose[];
}

const ALL_USES: readonly TargetPurpose[] = ["model", "show", "drag", "archive"];

/** Lets the user choose folders for the page, and plug-ins, which are folders or archives. */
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
  messages.onRequest("show-plugin-dialog", (from) => {
    const filter = { name: mt("dialogPluginFiles"), extensions: ["zip", "json"] };
    return chooseOne(from, { title: "dialogChoosePluginFolder", pick: "file", filter, purposes: ["extension"] });
  });
  messages.onRequest("show-relink-folder-dialog", (from) =>
    chooseOne(from, { title: "dialogChooseRelinkFolder", pick: "folder", purposes: ALL_USES }),
  );
  messages.onRequest("show-multi-folder-dialog", (from) =>
    choose(from, { title: "dialogChooseImportFolder", pick: "folders", purposes: ALL_USES }),
  );

  async function chooseOne(from: Sender, picker: PagePicker): Promise<string | null> {
    const [chosen = null] = await choose(from, picker);
    return chosen;
  }

  async function choose(from: Sender, { purposes, ...picker }: PagePicker): Promise<string[]> {
    const paths = await platform.dialogs.open(mainWindow(), { ...picker, title: mt(picker.title) });
    if (!isTrustedAppRenderer(from)) return []; // the page was left meanwhile
    const chosen = picker.pick === "file" ? paths.map(pluginAt) : paths;
    for (const path of chosen) grants.grantDesktopSelection(from, path, purposes);
    return chosen;
  }
}

/** No picker offers files and folders at once, so a manifest stands for the folder that it lies in. */
function pluginAt(file: string): string {
  return basename(file) === "manifest.json" ? dirname(file) : file;
}
