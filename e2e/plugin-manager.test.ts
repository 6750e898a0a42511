/*
 * Takes one signed plug-in through its life in the plug-in manager of the desktop window. Two
 * windows run one after the other on the same port and user data, so the second finds what the
 * first installed. Buttons are pressed and cards read by scripts that run inside the window and
 * are repeated until they give the expected answer.
 */
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createTestFolder } from "../testing/folders.ts";
import { findFreePort } from "../testing/free-port.ts";
import { createSigningKey, writePluginZip } from "../testing/plugin-package.ts";
import { openTestScreen } from "../testing/screen.ts";
import { killWindow, launchWindow, runInWindow } from "./desktop-program.ts";

const INSTALL = "#rp-install-btn";
const UNINSTALL = '[data-plugin-id="tidier"] [data-action="uninstall"]';
const YES = "#dlg-overlay:not([hidden]) .btn-confirm";
const NO = "#dlg-overlay:not([hidden]) .btn-cancel";

const key = createSigningKey();
/**
 * Both versions are signed with the same key. The entry file merely passes on what lib/greet.js
 * exports, so the command appears once the second file has loaded too.
 */
const pack = (version: string) =>
  writePluginZip(join(createTestFolder(), `${version}.zip`), {
    manifest: { version, permissions: ["storage:write", "ui:commands"] },
    files: {
      "main.js": 'export { activate } from "./lib/greet.js";',
      "lib/greet.js":
        'export const activate = (api) => api.ui.addCommand({ id: "greet", label: "Greet", handler() {} });',
    },
    key,
  });

test("a plug-in is installed from its archive, agreed to, run, asked about again, updated and removed", async () => {
  onTestFinished(await openTestScreen());
  const [userData, port] = [createTestFolder(), await findFreePort()];

  const first = await openManager({ picked: pack("1.0.0"), pressed: "Allow" });
  await first.press(INSTALL, YES);
  // The s flag lets the dot cross the line breaks in the card's text.
  await first.untilCard(/Running.*v1\.0\.0/s);
  expect(await first.commands()).toEqual(["tidier.greet"]);
  await killWindow(first.program, userData);

  const second = await openManager({ picked: pack("2.0.0") }); // this time nobody agrees
  await second.untilCard(/Waiting to start.*v1\.0\.0/s);
  // After the refusal the same archive is offered again, and that time accepted.
  await second.press(INSTALL, NO, INSTALL, YES);
  await second.untilCard(/Waiting to start.*v2\.0\.0/s);
  expect(await second.commands()).toEqual([]);
  await second.press(UNINSTALL, YES);
  // A card that is gone reads as an empty string.
  await second.untilCard(/^$/);
  await killWindow(second.program, userData);

  async function openManager(answers: { picked: string; pressed?: string }) {
    const program = await launchWindow(port, userData, { ...answers, env: key.environment });
    const run = (script: string) => runInWindow(program, script);
    const until = (script: string) => expect.poll(() => run(script), { timeout: 300_000 });
    await until("return typeof openPluginsModal").toBe("function");
    await run("openPluginsModal()");
    return { program, press, untilCard, commands };

    async function press(...buttons: string[]): Promise<void> {
      for (const button of buttons) {
        // Finding and clicking happen in one script, and the poll ends with the first hit, so a
        // button that is late or disabled is waited for and then clicked once.
        const find = `document.querySelector(${JSON.stringify(`${button}:not(:disabled)`)})`;
        await until(`const button = ${find}; button?.click(); return button !== null;`).toBe(true);
      }
    }

    async function untilCard(text: RegExp): Promise<void> {
      const card = `document.querySelector('#rp-list [data-plugin-id="tidier"]')`;
      await until(`return ${card}?.innerText ?? ""`).toMatch(text);
    }

    function commands(): Promise<unknown> {
      return run(`return [...__qvCommandRegistry.keys()].filter((name) => name.startsWith("tidier."))`);
    }
  }
});
