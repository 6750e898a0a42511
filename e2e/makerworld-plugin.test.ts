import { expect, test, vi } from "vitest";
import { createTestFolder } from "../testing/folders.ts";
import { findFreePort } from "../testing/free-port.ts";
import { openTestKeyring } from "../testing/keyring.ts";
import { MAKERWORLD_PASSWORD, playMakerWorld } from "../testing/makerworld.ts";
import { openOutsideWorld } from "../testing/outside-world.ts";
import { openTestScreen } from "../testing/screen.ts";
import { killWindow, launchWindow, runInWindow } from "./desktop-program.ts";
import { handsIn } from "./hands.ts";

test("users get a window with MakerWorld, in which other programs search, too, and get past a refused download", async () => {
  const outside = await openOutsideWorld();
  const cloud = playMakerWorld(outside);
  const closeScreen = await openTestScreen();
  const logOut = await openTestKeyring(createTestFolder());
  const [userData, port] = [createTestFolder(), await findFreePort()];
  const start = async () => {
    const program = await launchWindow(port, userData, { env: { RUN_AS_SHIPPED: "1" } });
    const isActive = () => runInWindow(program, "return window.__makerworldPluginActive");
    await vi.waitFor(async () => expect(await isActive()).toBe(true));
    return program;
  };
  let program = await start();
  const run = (script: string) => runInWindow(program, script);
  const textOf = (selector: string) => run(`return document.querySelector("${selector}")?.innerText`);
  const callTool = async (name: string, args = {}) => {
    const headers = { "X-Local-Token": "token", "Content-Type": "application/json" };
    const request = { method: "POST", headers, body: JSON.stringify(args) };
    return (await fetch(`http://127.0.0.1:${port}/api/agent/tools/makerworld:${name}`, request)).json();
  };

  const active = `Object.keys(__qvPluginRegistry).filter((id) => __qvPluginRegistry[id].state === "active")`;
  expect(await run(`return [${active}, __qvCommandRegistry.has("makerworld.open")]`)).toEqual([["makerworld"], true]);
  expect(await callTool("search", { query: "dragon" })).toMatchObject({ code: "MAKERWORLD_AUTH_REQUIRED" });

  const hands = handsIn(program);
  await hands.click("#privacy-notice button");
  await hands.click("#mwp-header-btn");
  await hands.click("#mwp-gl-btn");
  await run(`
    document.querySelector("#mwp-email").value = "ada@example.org";
    document.querySelector("#mwp-pw").value = "${MAKERWORLD_PASSWORD}";
    document.querySelector("#mwp-q").value = "dragon"`);
  await hands.click("#mwp-login-submit");
  await vi.waitFor(async () => expect(await textOf("#mwp-gl-email")).toBe("ada@example.org"));
  const found = await callTool("search", { query: "dragon", limit: 2 });
  expect(found).toMatchObject({ result: { list: [{ title: "Dragon 1" }, { title: "Dragon 2" }], total: 125 } });

  await hands.click("#mwp-search-btn");
  cloud.refuse("design", "captcha");
  await hands.click(".mwp-card-dl");
  await hands.click("#mwp-recovery-website");
  const page = "https://makerworld.com/en/models/1001";
  await vi.waitFor(() => expect(outside.requests.map(({ url }) => url)).toContain(page));
  await hands.click("#mwp-header-btn");
  await hands.click("#mwp-recovery-retry");
  const list = `return (await (await fetch("/api/models")).json()).models.map(({ name }) => name)`;
  await vi.waitFor(async () => expect(await run(list)).toEqual(["Dragon 1"]));
  await killWindow(program, userData);

  program = await start();
  expect(await callTool("list_favorites")).toMatchObject({ result: { total: 3 } });
  await killWindow(program, userData);
  await logOut();
  await closeScreen();
});
