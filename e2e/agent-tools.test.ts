/*
 * Drives a running program through its window and its HTTP interface, and compares what the user
 * sees with what the library holds. The first two tests work on the program that runProgram fills
 * with models, and edit its database directly where they need a state that is awkward to reach
 * otherwise. The last starts a program with known keys, so that it can act as agent and as user in
 * turn, and stops it itself.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, test } from "vitest";
import { threeMf } from "../testing/samples.ts";
import { untilTold } from "./notice.ts";
import { startPlivora } from "./plivora.ts";
import { runProgram } from "./running-program.ts";

/**
 * Box is added after the update, so only the four models before it are put into the inbox. It
 * never has to be accepted and still shows up as active in the first test.
 */
const program = runProgram(async ({ addAsset, post }) => {
  for (const name of ["Lamp", "Vase", "Moon", "Star"]) await post("/api/models", { name });
  editLibrary("UPDATE models SET inbox_status = 'inbox'");
  await addAsset("Box", { "box.3mf": threeMf() });
});

/**
 * Writes to the program's database file over a second connection, past the server. The file lies
 * next to the downloads folder, and the connection is closed at once.
 */
function editLibrary(sql: string): void {
  const db = new Database(join(program.downloadsFolder(), "../plivora.db"));
  db.exec(sql);
  db.close();
}

async function listModels(query: string): Promise<{ name: string; inbox_status: string }[]> {
  const answer = await fetch(`${program.address()}/api/models?${query}`);
  return ((await answer.json()) as { models: [] }).models;
}

test("assets leave the inbox by click and by key", async () => {
  const { page, problems } = await program.openWindow();
  await page.getByRole("button", { name: /^Inbox/ }).click();
  const card = (name: string) => page.locator(`.asset-card[aria-label="${name}"]`);
  await card("Lamp").hover();
  await card("Lamp").getByRole("button", { name: "Accept" }).click();
  await card("Lamp").waitFor({ state: "detached" });
  await card("Vase").getByRole("button", { name: "Ignore" }).press("Enter");
  await card("Vase").waitFor({ state: "detached" });

  await page.getByRole("button", { name: "Review Mode" }).click();
  const shown = page.locator("#rm-name");
  // The keys act on the asset that is shown, so each wait must come before the next key. Here "a"
  // accepts Star, and "x" ignores Moon only once Moon has appeared.
  await expect.poll(() => shown.textContent()).toBe("Star");
  await page.keyboard.press("a");
  await expect.poll(() => shown.textContent()).toBe("Moon");
  await page.keyboard.press("x");
  await page.getByText("All caught up").waitFor();
  // Sorting by name fixes the order of the list, whatever the order of the decisions was.
  const decided = await listModels("sort=name&inbox_any=active,ignored");
  expect(decided.map(({ name, inbox_status }) => `${name}: ${inbox_status}`)).toEqual([
    "Box: active",
    "Lamp: active",
    "Moon: ignored",
    "Star: active",
    "Vase: ignored",
  ]);
  expect(problems).toEqual([]);
});

test("a 3MF file is analysed again, and the panel shows when that is done", async () => {
  // The analysis that followed the upload comes first.
  await expect.poll(() => listModels("analysis_any=done"), { timeout: 300_000 }).toHaveLength(1);
  // Comes after the wait above, since an analysis still under way could replace the error with its
  // own result. The window opens only afterwards and so loads the edited status.
  editLibrary("UPDATE models SET analysis_status = 'error'");
  const { page, problems } = await program.openWindow();
  const state = () => page.locator("#asset-meta-rows").textContent();
  await page.locator('.asset-card[aria-label="Box"]').click();
  await page.getByRole("tab", { name: "Info" }).click();
  // textContent joins label and value without a space, hence "AnalysisFailed" as one word.
  expect(await state()).toContain("AnalysisFailed");

  await page.getByRole("button", { name: "Analyze" }).click();
  await untilTold(page, "Added to analysis queue");
  await expect.poll(state, { timeout: 300_000 }).toContain("AnalysisDone");
  expect(problems).toEqual([]);
});

test("an agent finds, changes and deletes; the user confirms what is risky, and takes all of it back", async () => {
  const env = { PLIVORA_MCP_API_KEY: "agent-key", PLIVORA_LOCAL_TOKEN: "token" };
  const { address, dataFolder, stop } = await startPlivora({ env });
  const asAgent = { "X-Api-Key": "agent-key" };
  const asUser = { "X-Local-Token": "token" };
  const ask = async (path: string, headers: Record<string, string>, body?: object) => {
    // Without a body this stays undefined, spreading it adds nothing, and fetch sends a GET.
    const request = body && { method: "POST", body: JSON.stringify(body) };
    const response = await fetch(address + path, {
      ...request,
      headers: { "Content-Type": "application/json", ...headers },
    });
    return response.json();
  };
  const call = (tool: string, args: object) => ask(`/api/agent/tools/${tool}`, asAgent, args);

  await ask("/api/models", asUser, { name: "Dragon", tags: ["Toy"] });
  const before = (await call("search_models", { q: "drag" })).result.models[0];
  const { id } = before;
  // The password is an extra argument whose only purpose is to be searched for in the database
  // files at the end.
  await call("update_model", { id, name: "Wyvern", tags: ["Gift"], password: "hunter2" });
  const held = await call("delete_model", { id, password: "hunter2" });
  expect(held).toMatchObject({ ok: false, needsConfirm: true });
  // The refused deletion names the endpoint for its confirmation, and its whole answer goes back
  // there as the body, this time with the user's token.
  expect(await ask(held.confirmEndpoint, asUser, held)).toMatchObject({ ok: true, result: { ok: true } });
  expect((await call("search_models", {})).result.count).toBe(0);

  const { log } = await ask(`/api/audit-log?resource=models&resourceId=${id}`, asUser);
  expect(log.map(({ action, actorType }: Record<string, string>) => [action, actorType])).toEqual([
    ["DELETE", "user"],
    ["UPDATE", "agent"],
    ["CREATE", "user"],
  ]);
  // The log has the newest entry first, so the deletion is undone before the update. The third
  // entry, the creation, is left alone.
  for (const { id: auditId } of log.slice(0, 2)) {
    // The agent tries first, while the entry can still be undone, so its error can't come from an
    // undo that has already happened.
    expect(await ask("/api/agent/undo", asAgent, { auditId })).toHaveProperty("error");
    expect(await ask("/api/agent/undo", asUser, { auditId })).toMatchObject({ ok: true });
  }
  const [after] = (await call("search_models", { q: "drag" })).result.models;
  // The version isn't turned back: it has counted on through the update, the deletion and both
  // undos. Every other field is as it was before.
  expect(after).toEqual({ ...before, version: 5 });
  // Recent writes may still be in the write-ahead log, so both files are read. This happens before
  // the stop because SQLite can remove the log when the last connection closes.
  const library = ["plivora.db", "plivora.db-wal"].map((name) => readFileSync(join(dataFolder, name)));
  // Finding a name shows that text can be read in the raw bytes. Without this, the missing
  // password below would prove nothing.
  expect(library.map((bytes) => bytes.includes("Wyvern") || bytes.includes("Dragon"))).toContain(true);
  expect(Buffer.concat(library).includes("hunter2")).toBe(false);
  await stop();
});
