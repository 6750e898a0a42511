/*
 * Checks over HTTP that the scripted model says what a test tells it to. Each test makes its own
 * model, registers replies or vectors, serves the app and asks it through `ask`, so no rule passes
 * from one test to the next. Between them they cover whole and streamed chats, refusals, a reply
 * that is still pending, and embeddings.
 */
import { expect, test, vi } from "vitest";
import { openOutsideWorld } from "./outside-world.ts";
import { createScriptedModel } from "./scripted-model.ts";
import { serve } from "./served-app.ts";

/**
 * The model matches rules against the system's text and the last message only: "Which size?"
 * doesn't fit here, while "one word" does, through the instructions.
 */
const messages = [
  { role: "system", content: "Answer in one word." },
  { role: "user", content: "Which size?" },
  { role: "assistant", content: "Large" },
  { role: "user", content: "Which colour?" },
];

async function ask(url: string, body: object) {
  const answer = await fetch(url, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(body),
  });
  return { status: answer.status, text: await answer.text() };
}

test("a scripted model answers both kinds of requests, on this machine and as an outside host", async () => {
  const model = createScriptedModel();
  model.answers("Which size?", "Large");
  model.answers("Which colour?", "Dark red");
  const outside = await openOutsideWorld();
  outside.host("models.example").use(model.app);

  for (const endpoint of [await serve(model.app), "https://models.example"]) {
    const ollama = await ask(`${endpoint}/api/chat`, { model: "llama3", messages, stream: false });
    expect(JSON.parse(ollama.text).message.content).toBe("Dark red");
    const openAi = await ask(`${endpoint}/v1/chat/completions`, { model: "llama3", messages });
    expect(JSON.parse(openAi.text).choices[0].message.content).toBe("Dark red");
    const { text } = await ask(`${endpoint}/v1/chat/completions`, { model: "llama3", messages, stream: true });
    const events = text.split("\n\n").map((event) => event.replace(/^data: /, ""));
    // The end mark is itself followed by a blank line, so the split leaves an empty string after
    // it; what comes before these two is JSON.
    expect(events.slice(-2)).toEqual(["[DONE]", ""]);
    const pieces = events.slice(0, -2).map((event) => JSON.parse(event).choices[0].delta.content);
    expect(pieces).toEqual(["Dark ", "red"]);
  }
});

test("a scripted model refuses, thinks as long as the test likes, and makes nothing up", async () => {
  const model = createScriptedModel();
  const chat = `${await serve(model.app)}/chat/completions`;
  expect(await ask(chat, { messages })).toMatchObject({ status: 500, text: expect.stringContaining("Which colour?") });
  model.answers("one word", { status: 429 });
  expect(await ask(chat, { messages })).toMatchObject({ status: 429 });

  let decide = (_reply: string) => {};
  const thinking = new Promise<string>((resolve) => {
    decide = resolve;
  });
  // The latest rule that fits wins, so this pending reply goes before the 429, whose words fit the
  // same question.
  model.answers("Which colour?", thinking);
  const answer = ask(chat, { messages });
  // Two requests came before, so a third in the log shows that this one arrived while its reply
  // was still open.
  await vi.waitFor(() => expect(model.requests).toHaveLength(3));
  decide("Red");
  expect((await answer).text).toContain("Red");
});

test("texts that share words get close vectors, unless the test names one", async () => {
  const model = createScriptedModel();
  model.embeds("Castle", [1, 0]);
  const endpoint = await serve(model.app);
  const embed = async (input: string): Promise<number[]> =>
    JSON.parse((await ask(`${endpoint}/v1/embeddings`, { input })).text).data[0].embedding;
  const [dragon, redDragon, lamp] = await Promise.all(["dragon", "Red dragon", "lamp"].map(embed));
  const likeness = (a: number[], b: number[]) => a.reduce((sum, value, index) => sum + value * b[index]!, 0);
  expect(likeness(dragon!, redDragon!)).toBeGreaterThan(likeness(lamp!, redDragon!));
  // The text holds "Castle", so the named vector replaces the word counts, though "dragon" is in
  // it, too.
  const { text } = await ask(`${endpoint}/api/embeddings`, { prompt: "Castle with dragon" });
  expect(JSON.parse(text)).toEqual({ embedding: [1, 0] });
});
