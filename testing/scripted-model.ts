import { createHash } from "node:crypto";
import express, { type Response } from "express";
import { createRequestLog } from "./request-log.ts";

/** What the server says in place of the model. */
interface OtherAnswer {
  status: number;
  body?: string;
  /** Said to one question only; the next one is answered as before. */
  once?: boolean;
}

type Reply = string | Promise<string> | OtherAnswer;

interface Message {
  role: string;
  content: string;
}

/**
 * A language model that says what the test wants, to Ollama's requests and to OpenAI-compatible ones. It is served on
 * this machine or as a host of the outside world:
 *
 *     const model = createScriptedModel();
 *     model.answers("Which colour?", "Red");
 *     model.answers("Which size?", { status: 429 });
 *     model.answers("Which colour?", { status: 503, once: true }); // and then it is red again
 *     model.answers("Which shape?", new Promise(() => {})); // it thinks for ever
 *     const endpoint = await serve(model.app); // the OpenAI-compatible endpoint ends in "/v1"
 *     outside.host("models.example").use(model.app);
 */
export function createScriptedModel(names: readonly string[] = ["llama3:latest", "nomic-embed-text:latest"]) {
  const replies: { words: string; reply: Reply }[] = [];
  const vectors: { words: string; vector: number[] | OtherAnswer }[] = [];
  const { requests, layers } = createRequestLog();
  const app = express().use(layers);

  app.get("/api/tags", (_req, res) => void res.json({ models: names.map((name) => ({ name })) }));

  app.post("/api/chat", ({ body: { model, messages, stream } }, res) =>
    answer(res, replyTo(messages), (text) => {
      const say = (content: string, done: boolean) => ({ model, message: { role: "assistant", content }, done });
      if (stream === false) return void res.json(say(text, true));
      res.type("application/x-ndjson");
      for (const piece of piecesOf(text)) res.write(`${JSON.stringify(say(piece, false))}\n`);
      res.end(`${JSON.stringify(say("", true))}\n`);
    }),
  );

  app.post(["/chat/completions", "/v1/chat/completions"], ({ body: { model, messages, stream } }, res) =>
    answer(res, replyTo(messages), (text) => {
      if (!stream) return void res.json({ model, choices: [{ message: { role: "assistant", content: text } }] });
      res.type("text/event-stream");
      for (const content of piecesOf(text)) {
        res.write(`data: ${JSON.stringify({ model, choices: [{ delta: { content } }] })}\n\n`);
      }
      res.end("data: [DONE]\n\n");
    }),
  );

  app.post("/api/embeddings", ({ body: { prompt } }, res) =>
    answer(res, vectorOf(prompt), (embedding) => void res.json({ embedding })),
  );

  app.post(["/embeddings", "/v1/embeddings"], ({ body: { model, input } }, res) =>
    answer(res, vectorOf(input), (embedding) => void res.json({ model, data: [{ embedding }] })),
  );

  return {
    app,
    requests,
    /**
     * What it says to a question that holds these words; the latest call that fits counts. The question is the last
     * message, together with the system's instructions.
     */
    answers: (words: string, reply: Reply) => void replies.push({ words, reply }),
    /** The vector of a text that holds these words. Other texts are the closer the more words they share. */
    embeds: (words: string, vector: number[] | OtherAnswer) => void vectors.push({ words, vector }),
  };

  function replyTo(messages: Message[]): Reply {
    const question = messages.filter((message) => message.role === "system" || message === messages.at(-1));
    const text = question.map(({ content }) => content).join("\n");
    const unknown = { status: 500, body: `The test says nothing about this question:\n${text}` };
    const place = replies.findLastIndex(({ words }) => text.includes(words));
    const reply = replies[place]?.reply ?? unknown;
    if (typeof reply === "object" && "once" in reply && reply.once) replies.splice(place, 1);
    return reply;
  }

  function vectorOf(text: string) {
    return vectors.findLast(({ words }) => text.includes(words))?.vector ?? countWords(text);
  }
}

async function answer<T extends string | number[]>(
  res: Response,
  reply: T | Promise<T> | OtherAnswer,
  say: (reply: T) => void,
): Promise<void> {
  const settled = await reply;
  if (typeof settled === "object" && "status" in settled) res.status(settled.status).send(settled.body);
  else say(settled);
}

/** As a model streams it, word for word. */
const piecesOf = (text: string) => text.split(/(?<= )/);

function countWords(text: string): number[] {
  const counts = new Array<number>(768).fill(0);
  for (const word of text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []) {
    const place = createHash("sha256").update(word).digest().readUInt32BE() % counts.length;
    counts[place]! += 1;
  }
  return counts;
}
