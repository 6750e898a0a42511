/*
 * Starts the desktop program on a virtual screen, signs in with real key strokes, searches, and
 * finally looks for the session's token in the files of the user data folder. Keys from xdotool
 * reach whatever has the focus, so the script waits with `hasFocus` before it types into a new
 * place. The page is read through `runInWindow`, and the folder once the window has been killed.
 */
import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder } from "../testing/folders.ts";
import { findFreePort } from "../testing/free-port.ts";
import { openTestKeyring } from "../testing/keyring.ts";
import { MAKERWORLD_CODE, MAKERWORLD_PASSWORD, playMakerWorld } from "../testing/makerworld.ts";
import { openOutsideWorld } from "../testing/outside-world.ts";
import { openTestScreen } from "../testing/screen.ts";
import { killWindow, launchWindow, runInWindow } from "./desktop-program.ts";
import { handsIn, useHands } from "./hands.ts";

test("with the keyboard alone one signs in by a code and finds designs with covers; no file holds the session", async () => {
  const cloud = playMakerWorld(await openOutsideWorld());
  cloud.cautiousAccounts.add("ada@example.org");
  const closeScreen = await openTestScreen();
  const logOut = await openTestKeyring(createTestFolder());
  const userData = createTestFolder();
  const program = await launchWindow(await findFreePort(), userData, { env: { RUN_AS_SHIPPED: "1" } });
  const run = (script: string) => runInWindow(program, script);
  // The result must be exactly `true`, so an expression that is merely truthy keeps the poll
  // waiting until it fails.
  const until = (expression: string) => expect.poll(() => run(`return ${expression}`)).toBe(true);
  const hasFocus = (id: string) => until(`document.activeElement.id === "${id}"`);
  const press = (...keys: string[]) => useHands("key", ...keys);
  const type = (text: string) => useHands("type", text);

  await until("window.__makerworldPluginActive");
  await handsIn(program).click("#privacy-notice button");
  await run(`document.getElementById("mwp-header-btn").focus()`);
  press("Return");
  await hasFocus("mwp-drawer");
  // The focus falls back to the body, outside the drawer. Shift+Tab must nevertheless land on a
  // control of the drawer.
  await run("document.activeElement.blur()"); // as a control does that is taken away
  press("shift+Tab");
  await hasFocus("mwp-hot-publishTime");
  press("Tab", "Tab");
  await hasFocus("mwp-gl-btn");
  press("Return");
  await hasFocus("mwp-email");
  type("ada@example.org");
  press("Tab");
  type(MAKERWORLD_PASSWORD);
  press("Return");
  await hasFocus("mwp-code");
  type(MAKERWORLD_CODE);
  press("Return");
  await hasFocus("mwp-gl-btn");

  press("Tab", "Tab", "Tab", "Tab");
  await hasFocus("mwp-q");
  type("dragon");
  press("Return");
  // Without a card the optional chaining gives undefined, which isn't 400, so the poll simply goes
  // on until a cover has loaded.
  await until(`document.querySelector(".mwp-card-img")?.naturalWidth === 400`);
  press("Escape");
  await hasFocus("mwp-header-btn");
  press("Return"); // the drawer asks for the session again, and the browser may keep what it is answered
  await until(`document.querySelector("#mwp-gl-dot.on") !== null`);

  await killWindow(program, userData); // until then its browser takes files away while they are read
  const [token] = cloud.tokens.keys();
  const files = readdirSync(userData, { recursive: true, encoding: "utf8" }).map((path) => join(userData, path));
  // Leaves out folders, and also entries that lead nowhere, for which `statSync` returns undefined
  // here instead of throwing.
  const readable = files.filter((path) => statSync(path, { throwIfNoEntry: false })?.isFile());
  // Searches the raw bytes, so databases and other binary files count as well as text. Comparing
  // lists of paths makes a failure name the files concerned.
  expect(readable.filter((path) => readFileSync(path).includes(token!))).toEqual([]);
  await logOut();
  await closeScreen();
});
