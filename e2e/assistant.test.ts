/*
 * Tests the assistant's panel against a scripted model that is served locally. connectModel enters
 * the model's address in the program's configuration, so it comes before the first message of each
 * test. Replies are registered under a piece of text, such as "How many" for the question "How
 * many are there?". The tests then type into the panel, wait for what it shows, and ask the
 * program over HTTP whether the library has changed.
 */
import { expect, test } from "vitest";
import { createScriptedModel } from "../testing/scripted-model.ts";
import { serve } from "../testing/served-app.ts";
import { runProgram } from "./running-program.ts";

const program = runProgram(async ({ post }) => {
  for (const name of ["Dragon", "Lamp", "Vase"]) await post("/api/models", { name });
});

/** A model that is told what to plan; "/v1" has it spoken to as OpenAI-compatible services are. */
async function connectModel(form: "" | "/v1") {
  const model = createScriptedModel();
  // A question takes two replies from the model: first a plan, whose tool is run, and then this
  // sentence, which puts the tool's result into words.
  model.answers("Reply to the operation result", "You have three assets.");
  const aiEndpoint = (await serve(model.app)) + form;
  await program.post("/api/config/ai", { aiEndpoint, aiModel: "llama3" });
  // Registers a feasible plan of a single step as JSON text. The id is "step_0" unless the step
  // brings its own.
  const proposes = (request: string, step: object) =>
    model.answers(request, JSON.stringify({ feasible: true, steps: [{ id: "step_0", ...step }] }));
  return { model, proposes };
}

async function idOf(name: string): Promise<string | undefined> {
  const answer = await fetch(`${program.address()}/api/models?limit=50`);
  const { models } = (await answer.json()) as { models: { id: string; name: string }[] };
  // Gives undefined when no asset has the name, which is what the deletion test waits for.
  return models.find((asset) => asset.name === name)?.id;
}

// Each run deletes an asset of its own, so neither depends on one that the other has removed.
for (const { form, name, victim } of [
  { form: "", name: "Ollama", victim: "Dragon" },
  { form: "/v1", name: "an OpenAI-compatible service", victim: "Lamp" },
] as const) {
  test(`with ${name}, a question is answered at once, and a deletion waits for the user's yes`, async () => {
    const { model, proposes } = await connectModel(form);
    proposes("How many", { tool: "get_stats" });
    const args = { id: await idOf(victim) };
    proposes("away", { tool: "delete_model", args, description: "Into the trash" });
    const { page, problems } = await program.openWindow();
    await page.getByRole("button", { name: "Agent", exact: true }).click();
    const input = page.locator("#copilot-input");
    const messages = page.locator("#copilot-messages");
    const say = async (text: string) => {
      await input.fill(text);
      await input.press("Enter");
    };

    await say("How many are there?");
    await messages.getByText("You have three assets.").waitFor();
    // The configured address decides how the model is spoken to: with "/v1" it is asked at
    // /v1/chat/completions, otherwise at /api/chat.
    expect(model.requests.at(-1)?.url).toContain(form ? "/v1/chat/completions" : "/api/chat");
    await messages.getByRole("button", { name: "View details" }).click();
    await messages.getByText("✓ get_stats").waitFor();

    await say("Take it away");
    // The plan holds only an id, so the name shown here has to be looked up in the library.
    await messages.getByText(`Affects: ${victim}`).waitFor();
    await messages.getByRole("button", { name: "Preview (dry-run)" }).click();
    await messages.getByText(/^Dry-run: 1 step, .*Nothing was changed/).waitFor();
    await messages.getByRole("button", { name: "Cancel" }).click();
    await messages.getByText("Operation cancelled.").waitFor();
    // Cancelling puts the focus back into the field, so the user can type on without a click.
    expect(await input.evaluate((field) => field === document.activeElement)).toBe(true);
    // Neither the dry run nor the cancelling may have touched the asset. It is still there under
    // the same id.
    expect(await idOf(victim)).toBe(args.id);

    await say("Take it away");
    await messages.getByRole("button", { name: "Confirm 1 high-risk action" }).click();
    // The deletion goes on after the click, so the library is polled. The next line then checks
    // that the open page has dropped the card as well.
    await expect.poll(() => idOf(victim)).toBe(undefined);
    await page.locator(`.asset-card[aria-label="${victim}"]`).waitFor({ state: "detached" });
    await page.getByText("Workflow Completed").first().waitFor();
    expect(problems).toEqual([]);
  });
}

test("what a search has found is named in the one question, and a plan that can't run says why", async () => {
  const { model } = await connectModel("");
  const plan = (...steps: object[]) => JSON.stringify({ feasible: true, steps });
  const search = { id: "found", tool: "search_models", args: { q: "Vase" } };
  // The reference stands for the id of the first model in the answer of the step called "found".
  // In the first plan that step runs before and finds Vase; in the second plan it is missing, so
  // nothing can be put in its place.
  const change = { id: "change", tool: "update_model", args: { id: "$found.models.0.id", tags: ["gift"] } };
  model.answers("Tag the vase", plan(search, change));
  model.answers("Tag something", plan(change));
  const { page, problems } = await program.openWindow();
  await page.getByRole("button", { name: "Agent", exact: true }).click();
  const messages = page.locator("#copilot-messages");
  const say = async (text: string) => {
    await page.locator("#copilot-input").fill(text);
    await page.locator("#copilot-input").press("Enter");
  };

  await say("Tag the vase");
  await messages.getByText("Affects: Vase").waitFor();
  // At this point the confirmation in the conversation must be the only question, with no workflow
  // card beside it.
  expect(await page.locator(".workflow-card").count()).toBe(0);
  // The handler neither answers nor continues a request, so every later read of the list hangs.
  // The summary below must appear without waiting for one.
  await page.route("**/api/models?*", () => {}); // who has read the answer writes on before the library is read again
  await messages.getByRole("button", { name: "Confirm 1 high-risk action" }).click();
  // Counts both steps, although the confirmation spoke of one action: the search needs no consent.
  await messages.getByText("Executed 2 actions").waitFor();

  await say("Tag something");
  await messages.getByRole("button", { name: "Preview (dry-run)" }).click();
  await messages.getByText(/^This plan can't run: .*references unknown step "\$found"/).waitFor();
  expect(problems).toEqual([]);
});

test("the model suggests tags for the asset that is open", async () => {
  const { model } = await connectModel("");
  // The reply is registered under the asset's name, so the suggestions come only if that name is
  // part of what the model is asked.
  model.answers("Vase", '["ceramic", "flowers"]');
  const { page, problems } = await program.openWindow();
  await page.locator('.asset-card[aria-label="Vase"]').click();
  await page.getByRole("tab", { name: "Info" }).click();
  await page.getByRole("button", { name: "AI Tags" }).click();
  await page.locator("#tag-editor").getByText("ceramic").waitFor();
  expect(problems).toEqual([]);
});

test("a model that hangs can be stopped, and one that fails says so; nothing of either changes the library", async () => {
  const { model } = await connectModel("");
  // This promise never settles, so the request stays open until the user stops it or leaves the
  // page.
  model.answers("Think", new Promise(() => {}));
  model.answers("Refuse", { status: 500, body: "no" });
  // Plain words instead of JSON, so there is no plan to read from this reply.
  model.answers("Chat", "I'd rather talk about the weather.");
  const { page } = await program.openWindow();
  await page.getByRole("button", { name: "Agent", exact: true }).click();
  const input = page.locator("#copilot-input");
  const messages = page.locator("#copilot-messages");

  await input.fill("Think");
  await input.press("Enter");
  // Typed while "Think" is still pending. Enter must not send it, and the text must stay in the
  // field, as the check after the stop shows; the next Enter then sends it.
  await input.fill("Refuse");
  await input.press("Enter"); // one at a time
  await page.getByRole("button", { name: "Stop", exact: true }).click();
  await messages.getByText("Request stopped.").waitFor();
  expect(await input.inputValue()).toBe("Refuse");
  await input.press("Enter");
  await messages
    .locator(".error")
    .getByText(/^Error: /)
    .waitFor();
  await input.fill("Chat");
  await input.press("Enter");
  await expect.poll(() => messages.locator(".agent, .error").count()).toBe(2);
  expect(await idOf("Vase")).toBeDefined();

  // Contains "Think" and so hangs as well. The wait for the thinking mark makes sure that the
  // request is under way when the page reloads.
  await input.fill("Think on");
  await input.press("Enter");
  await messages.locator(".thinking").waitFor();
  await page.reload();
  // The conversation survives the reload. "Refuse" is listed once although Enter was pressed on it
  // twice, because the first press was held back.
  await expect.poll(() => messages.locator(".user").allTextContents()).toEqual(["Think", "Refuse", "Chat", "Think on"]);
  expect(await messages.locator(".error").count()).toBe(1); // that the page was left is no failure
});
