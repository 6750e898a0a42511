/*
 * Takes an asset through the export dialogs by keyboard, in a web page that is given a made-up
 * desktop bridge. The bridge answers at once and records each request in `started`, so nothing is
 * written; what counts is the request and where the focus goes.
 */
import { expect, test } from "vitest";
import { runProgram } from "./running-program.ts";

const program = runProgram(({ addAsset }) => addAsset("box", { "box.stl": "solid box" }));

test("an asset is exported with the keyboard alone, and the focus comes back to it", async () => {
  const { page, problems } = await program.openWindow();
  await page.addInitScript(() => {
    const started: unknown[] = [];
    const desktopBridge = {
      isDesktop: true,
      chooseExportDirectory: async () => ({ capabilityId: "folder" }),
      // The 9 bytes are the length of "solid box", the asset's one file.
      preflightExportToComputer: async () => ({ ready: true, totalFiles: 1, totalBytes: 9, outputName: "box" }),
      startExportToComputer: async ({ runId, request }: { runId: string; request: unknown }) => {
        started.push(request);
        return { runId, status: "completed", exportedFiles: 1, destination: "/box" };
      },
    };
    const silence = () => () => {}; // whatever else the page wants to hear of never comes
    // For a missing name such as `onExportToComputerProgress` the page gets a subscription that
    // returns an empty unsubscribe function; other missing names stay undefined.
    const bridge = new Proxy(desktopBridge, {
      get: (own, name) => Reflect.get(own, name) ?? (/^on[A-Z]/.test(String(name)) ? silence : undefined),
    });
    Object.assign(window, { desktopBridge: bridge, started });
  });
  // An init script runs only when a page loads, so the bridge exists from here on.
  await page.reload();
  const card = page.locator(".asset-card");
  const openOptions = async () => {
    await card.focus(); // its buttons appear
    await card.locator('[data-action="more"]').press("Enter");
    await page.getByRole("menuitem", { name: "Export to Computer" }).press("Enter");
    await page.getByRole("dialog", { name: "Export options" }).waitFor();
  };
  await openOptions();
  await page.keyboard.press("Escape");
  await openOptions();
  const formerCard = await card.elementHandle();
  await program.post(`/api/models/${await card.getAttribute("data-id")}/upload`, {
    filename: "note.txt",
    data: "bm90ZQ==",
  });
  await page.waitForFunction((element) => !element?.isConnected, formerCard); // drawn anew, as after an analysis
  // These keys go to whatever has the focus, so the dialog must have kept it while the card behind
  // it was replaced.
  await page.keyboard.press("Tab");
  await page.keyboard.press("Space");
  await page.getByRole("button", { name: "Continue" }).press("Enter");
  await page.getByRole("button", { name: "Start export" }).press("Enter");
  await page.getByRole("button", { name: "Show in Folder" }).waitFor();
  // Exactly one request, although the options were opened twice.
  expect(await page.evaluate("started")).toMatchObject([{ conflictPolicy: "rename", includeMetadataManifest: false }]);
  // The card that opened the dialog is gone, so the focus must find its successor.
  await page.locator(".asset-card:focus-within").waitFor();

  const result = page.locator("#export-progress-panel");
  await page.locator("#browse-btn").dispatchEvent("click"); // there is no desktop that would offer it
  await result.waitFor({ state: "hidden" }); // no web page would appear below it
  await page.locator("#qb-library-btn").click();
  await result.waitFor();
  expect(problems).toEqual([]);
});
