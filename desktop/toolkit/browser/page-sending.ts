import { setTimeout as wait } from "node:timers/promises";
import type { DevToolsSession } from "./devtools.ts";

const LONGEST_ANSWER_MS = 3000;
const CHECK_MS = 20;

/** Follows what the page sends to be kept. Answers how to wait until the server has it all. */
export function followSending(session: DevToolsSession): () => Promise<void> {
  const unanswered = new Set<string>();
  const forget = ({ requestId }: { requestId: string }) => void unanswered.delete(requestId);
  session.on("Network.requestWillBeSent", ({ requestId, request }) => {
    if (request.method !== "GET") unanswered.add(requestId);
  });
  session.on("Network.responseReceived", forget);
  session.on("Network.loadingFailed", forget);
  session.on("Runtime.executionContextsCleared", () => unanswered.clear()); // nobody tells of a page that has gone

  return async () => {
    const deadline = performance.now() + LONGEST_ANSWER_MS;
    while (unanswered.size > 0 && performance.now() < deadline) await wait(CHECK_MS);
  };
}
