/*
 * Runs exports from the call to the receipt, using the markup of the page and a desktop bridge
 * whose members each test can replace. Questions are answered by clicking the page's own buttons,
 * and results are read from the toast, the dialog and the progress panel. The tests share one
 * document and the module state behind it, so a run that one of them begins must also end there.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { ExportPreflight, ExportReceipt } from "../../../common/desktop-records.ts";
import page from "../../../index.html?raw";
import { standBy } from "../../shell/app-context.ts";
import type { DesktopBridge } from "../../shell/desktop-bridge.ts";
import { installDesktopBridge } from "../../shell/desktop-bridge-stand-in.ts";
import { exportAssetsToComputer, initExportToComputer } from "./export-to-computer.ts";

/**
 * The second file has neither the flag nor a local name, so it isn't exportable: the dragon counts
 * as 1 file of 1,536 bytes.
 */
const files = [{ name: "a.stl", localName: "a.stl", downloaded: true, size: 1536 }, { name: "far.stl" }];
const dragon = { id: "a", name: "Dragon", tags: ["Red"], files };
/**
 * What the desktop answers when nothing stands in the way; `preflight` below overrides parts of
 * it.
 */
const ready = { ready: true, missing: [], totalFiles: 1, totalBytes: 1536, outputName: "Dragon" };

// This has to happen before `initExportToComputer` looks up the buttons. Scripts in markup set
// through `innerHTML` don't run.
document.body.innerHTML = /<body[^>]*>([\s\S]*)<\/body>/.exec(page)![1]!;
// The document outlives each test, and a toast left over would spoil the checks that expect none.
beforeEach(() => document.getElementById("app-toast")?.replaceChildren());

/** A desktop that exports at once, unless a test gives it other members. */
function openDesktop(members: Partial<DesktopBridge> = {}) {
  // The receipt repeats the `runId` it was given, since records of another run are ignored while
  // this one is active.
  const startExportToComputer = vi.fn<DesktopBridge["startExportToComputer"]>(
    async ({ runId }) => ({ runId, status: "completed", exportedFiles: 1 }) as ExportReceipt,
  );
  const desktop = installDesktopBridge({
    chooseExportDirectory: async () => ({ capabilityId: "folder", displayName: "Prints" }),
    preflightExportToComputer: async () => ready as unknown as ExportPreflight,
    startExportToComputer,
    ...members,
  });
  // Binding comes after the bridge is installed, because progress is followed on the bridge that
  // exists at that moment.
  initExportToComputer(standBy);
  return { ...desktop, startExportToComputer };
}

const BUTTONS = {
  continue: "#export-options-overlay.open #export-options-continue",
  cancel: "#export-options-overlay.open #export-options-cancel",
  yes: "#dlg-overlay:not([hidden]) .btn-confirm",
  no: "#dlg-overlay:not([hidden]) .btn-cancel",
};
async function press(...buttons: (keyof typeof BUTTONS)[]) {
  // Each button is awaited before its click, as the dialogs open only after earlier promises
  // settle. The selectors ask for an open overlay, so a button in a closed one isn't pressed.
  for (const name of buttons) (await vi.waitUntil(() => document.querySelector<HTMLElement>(BUTTONS[name]))).click();
}
const textOf = (id: string) => document.getElementById(id)?.textContent;

test("an asset is exported to the chosen folder after the user has agreed", async () => {
  const desktop = openDesktop();
  const exporting = exportAssetsToComputer([dragon], "asset", "Dragon");
  await press("continue");
  // The message is empty until the confirmation asks, so any text means that it is there.
  await vi.waitUntil(() => textOf("dlg-message"));
  // 1,536 bytes are 1.5 KB.
  expect(textOf("dlg-message")).toBe("1 file (1.5 KB) will be exported to “Dragon”. Continue?");
  await press("yes");
  expect(await exporting).toMatchObject({ status: "completed" });
  const { capabilityId, request } = desktop.startExportToComputer.mock.calls[0]![0];
  expect(capabilityId).toBe("folder");
  expect(request).toMatchObject({ scopeLabel: "Dragon", conflictPolicy: "rename", overwriteConfirmed: false });
  // The file that isn't on this computer is gone from the request, and the missing folder and
  // notes have become null and an empty string.
  expect((request as { assets: object[] }).assets).toMatchObject([
    { id: "a", folder: null, metadata: { tags: ["Red"], notes: "" }, files: [files[0]] },
  ]);
  expect(textOf("app-toast")).toBe("1 file exported");
});

const preflight = (answer: object) => ({
  preflightExportToComputer: async () => ({ ...ready, ...answer }) as unknown as ExportPreflight,
});
/**
 * Each case lists what differs from an export that would succeed: the assets, the members of the
 * desktop, or the buttons pressed. A case without `toast` expects that nothing is said, as when
 * the user cancels.
 */
const refused: {
  reason: string;
  assets?: object[];
  members?: Partial<DesktopBridge>;
  presses?: (keyof typeof BUTTONS)[];
  toast?: string;
}[] = [
  {
    reason: "without a desktop that can",
    members: { chooseExportDirectory: undefined },
    toast: "Export to computer is only available in the Plivora desktop app",
  },
  {
    reason: "of a product beside other assets",
    assets: [dragon, { ...dragon, assetType: "product" }],
    toast: "Product packages can't be exported together with other assets. Export each product package separately.",
  },
  {
    reason: "without a file",
    assets: [{ ...dragon, files: [files[1]] }],
    toast: "The selection has no local files to export",
  },
  { reason: "whose options are cancelled", presses: ["cancel"] },
  {
    reason: "that the user doesn't let replace another",
    members: preflight({ ready: false, overwriteNeedsConfirmation: true }),
    presses: ["continue", "no"],
  },
  {
    reason: "with missing sources",
    members: preflight({ ready: false, missing: ["a.stl"], error: "?" }),
    presses: ["continue"],
    toast: "Export failed: 1 source file is missing or can't be read. Restore or relink first.",
  },
  {
    reason: "that the desktop can't check",
    members: { preflightExportToComputer: () => Promise.reject(new Error("Disk gone")) },
    presses: ["continue"],
    toast: "Export failed: Disk gone",
  },
];
for (const { reason, assets = [dragon], members, presses = [], toast = "" } of refused) {
  test(`an export ${reason} doesn't begin`, async () => {
    const desktop = openDesktop(members);
    const exporting = exportAssetsToComputer(assets as (typeof dragon)[], "selection", "Dragon");
    // Cases without presses are refused before any dialog opens, so there is nothing to wait for.
    await press(...presses);
    expect(await exporting).toBeNull();
    // A null answer alone wouldn't prove that the desktop was left alone.
    expect(desktop.startExportToComputer).not.toHaveBeenCalled();
    expect(textOf("app-toast") ?? "").toBe(toast);
  });
}

test("whoever replaces an export hears first what goes with it", async () => {
  // Three files but two names: the message must give the full count and end the names with an
  // ellipsis.
  const replaced = { count: 3, names: ["notes.txt", "b.stl"] };
  const answer = { ready: false, overwriteNeedsConfirmation: true, desiredOutputName: "Dragon", replaced };
  openDesktop(preflight(answer));
  const exporting = exportAssetsToComputer([dragon], "asset", "Dragon");
  await press("continue");
  await vi.waitUntil(() => textOf("dlg-message")?.includes("3 files there will be deleted for good"));
  expect(textOf("dlg-message")).toContain("notes.txt, b.stl…");
  // Declining also closes the dialog and lets the pending export end, so nothing is carried over.
  await press("no");
  expect(await exporting).toBeNull();
});

test("one export runs at a time, and its panel shows what became of it", async () => {
  let finish: (receipt: object) => void = () => {};
  const desktop = openDesktop();
  // The desktop's answer is held back until `finish` is called, which keeps the run active for the
  // checks in between.
  desktop.startExportToComputer.mockReturnValue(new Promise((resolve) => (finish = resolve as never)));
  const exporting = exportAssetsToComputer([dragon], "asset", "Dragon");
  await press("continue", "yes");
  // The id is made inside `runExport`, so the test has to read it from the call.
  const { runId } = (await vi.waitUntil(() => desktop.startExportToComputer.mock.calls[0]))[0];
  // This one is turned away before it asks for a folder, so no button needs pressing.
  expect(await exportAssetsToComputer([dragon], "asset", "Dragon")).toBeNull();
  expect(textOf("app-toast")).toBe("An export is already running");

  // This record must leave no trace: its id isn't that of the active run.
  desktop.send("onExportToComputerProgress", { runId: "another", status: "failed" } as ExportReceipt);
  // Without a status the record is drawn as running.
  desktop.send("onExportToComputerProgress", {
    runId,
    totalFiles: 61,
    exportedFiles: 5,
    currentFile: "a.stl",
  } as never);
  expect(textOf("export-progress-detail")).toBe("5 / 61 files · a.stl");
  // 1 exported and 60 failed make up all 61, so the panel says that it waits for the disk although
  // most files failed.
  desktop.send("onExportToComputerProgress", { runId, totalFiles: 61, exportedFiles: 1, failedFiles: 60 } as never);
  expect(textOf("export-progress-detail")).toMatch(/^Waiting until the disk/);
  expect(document.querySelector("#export-progress-bar")?.className, "it moves").toMatch("indeterminate");
  // The item has a code but no `error` text, so its line ends in the code.
  const item = { assetName: "Dragon", fileName: "a.stl", status: "failed", errorCode: "ENOSPC" };
  finish({ runId, status: "partial", exportedFiles: 1, failedFiles: 60, items: Array(60).fill(item) });
  expect(await exporting).toMatchObject({ status: "partial" });
  expect(textOf("export-progress-title")).toBe("Partly exported");
  const failures = [...document.querySelectorAll("#export-failure-list li")].map((line) => line.textContent);
  // The receipt names 60 failures, and the panel stops at 50 lines.
  expect(failures).toEqual(Array(50).fill("Dragon / a.stl: ENOSPC"));
});
